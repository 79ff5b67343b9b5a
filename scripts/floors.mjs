// Checks the direction of imports. The folders are stacked in floors, and a file imports only from its floor or a lower one.
import { fileURLToPath } from 'node:url';
import { importsOf, sourceFiles } from './imports.mjs';

/** The page's folders, lowest floor first. */
const PAGE_FLOORS = [
  ['contract'],
  ['src/lib', 'src/engine'],
  ['src/app'],
  ['src/overlay'],
  ['src/data'],
  ['src/places'],
  ['src/sdr'],
  ['src/layers'],
  ['src/catalog'],
  ['src/ui', 'src/styles', 'src/scenes', 'src/voice', 'src/tools'],
  ['src/ui/shell'],
  ['src/start', 'src/main.ts'],
];
/**
 * The folders outside the page, each with the folders that it may import from.
 * @type {Record<string, string[]>}
 */
const OUTSIDE_THE_PAGE = { server: ['contract'], world: ['contract', 'server'] };
/** They are handed the page's controls, and may know their types. */
const DRIVERS = ['src/scenes', 'src/voice', 'src/tools'];

const FOLDERS = [...PAGE_FLOORS.flat(), ...Object.keys(OUTSIDE_THE_PAGE)].sort((a, b) => b.length - a.length);
/** @param {string} path */
const folderOf = (path) => FOLDERS.find((folder) => path === folder || path.startsWith(`${folder}/`));
/** @param {string} folder */
const floorOf = (folder) => PAGE_FLOORS.findIndex((folders) => folders.includes(folder));
/** @param {string} path */
const familyOf = (path) => path.split('/')[2];
/** @param {string} path */
const isForTests = (path) => /\.(test|bench)\.ts$|(^|\/)testing\//.test(path);

/**
 * One message for each forbidden import of a file. Tests may import anything.
 * @param {string} path
 * @param {string} [code] The file's text; read from the disk when left out.
 */
export function faultsOf(path, code) {
  if (isForTests(path)) return [];
  return importsOf(path, code).flatMap(({ target, isType }) => {
    const fault = judge(path, target, isType);
    return fault ? [`${path} imports ${target}: ${fault}.`] : [];
  });
}

/**
 * @param {string} path
 * @param {string} target
 * @param {boolean} isType
 */
function judge(path, target, isType) {
  if (isForTests(target)) return 'that is for tests';
  if (!target.endsWith('.ts')) return null;
  const [from, to] = [folderOf(path), folderOf(target) ?? ''];
  if (!from) return 'its own folder is on no floor of scripts/floors.mjs';
  if (from === to) return from === 'src/layers' && familyOf(path) !== familyOf(target) ? 'another family' : null;
  if (from in OUTSIDE_THE_PAGE) return OUTSIDE_THE_PAGE[from]?.includes(to) ? null : `${from} doesn't know that`;
  if (isType && to === 'src/ui/shell' && DRIVERS.includes(from)) return null;
  return floorOf(to) >= 0 && floorOf(to) <= floorOf(from) ? null : 'imports run downwards';
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const faults = sourceFiles('src', 'contract', 'server', 'world').flatMap((path) => faultsOf(path));
  for (const fault of faults) console.error(fault);
  process.exitCode = faults.length > 0 ? 1 : 0;
}
