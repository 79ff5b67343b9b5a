/** The DISPLAY panel shows the settings and keeps none. A control that the page lacks is skipped. */

export function showText(id: string, text: string): void {
  const node = document.getElementById(id);
  if (node && node.textContent !== text) node.textContent = text;
}

export function showToggle(id: string, on: boolean): void {
  const button = document.getElementById(id);
  button?.classList.toggle('active', on);
  button?.setAttribute('aria-pressed', String(on));
}

/** A row of settings shows only while its switch is on. */
export function showRow(id: string, visible: boolean): void {
  document.getElementById(id)?.classList.toggle('visible', visible);
}

/** The slider `x-slider`, or `x`, has its value written out in `x-value`. */
export function showSlider(id: string, value: number, unit = '%'): void {
  const slider = document.getElementById(id) as HTMLInputElement | null;
  if (slider) slider.value = String(value);
  showText(`${id.replace(/-slider$/, '')}-value`, `${value}${unit}`);
}
