/** Opens another site in a new tab, which learns nothing of this page. */
export function openLink(url: string): void {
  window.open(url, '_blank', 'noopener,noreferrer');
}
