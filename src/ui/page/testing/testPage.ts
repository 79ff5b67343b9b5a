import index from '../../../../index.html?raw';
import '../page.css';

const fragments = import.meta.glob<string>('/src/**/*.html', { query: '?raw', import: 'default', eager: true });
const include = (html: string): string =>
  html.replace(/<!-- include (\S+) -->/g, (_, path: string) => include(fragments[`/${path}`]!));

/** The body of the page as it is served, for tests of several regions together. */
export const pageMarkup = new DOMParser().parseFromString(include(index), 'text/html').body.innerHTML;

/** The elements that cover one another, or leave the window, as readable sentences. */
export function findCollisions(elements: readonly Element[]): string[] {
  const boxes = elements.map((element) => ({ name: element.id, box: element.getBoundingClientRect() }));
  return boxes.flatMap(({ name, box }, index) => {
    const isOutside = box.left < 0 || box.top < 0 || box.right > innerWidth || box.bottom > innerHeight;
    const covered = boxes
      .slice(index + 1)
      .filter(({ box: other }) => box.left < other.right && other.left < box.right)
      .filter(({ box: other }) => box.top < other.bottom && other.top < box.bottom);
    return [
      ...(isOutside ? [`${name} leaves the page`] : []),
      ...covered.map((other) => `${name} meets ${other.name}`),
    ];
  });
}
