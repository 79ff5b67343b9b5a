// Imports run downwards. This is the table of floors, and the check that holds every file against it.
import { fileURLToPath } from 'node:url';
import { importsOf, sourceFiles } from './imports.mjs';

/** The page, from the ground up. A room knows those on its floor and below. */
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
/** Beside the page. */
const OUTBUILDINGS = { server: ['contract'], world: ['contract', 'server'] };
/** They are handed the page's controls, and may know their types. */
const DRIVERS = ['src/scenes', 'src/voice', 'src/tools'];

const ROOMS = [...PAGE_FLOORS.flat(), ...Object.keys(OUTBUILDINGS)].sort((a, b) => b.length - a.length);
const roomOf = (path) => ROOMS.find((room) => path === room || path.startsWith(`${room}/`));
const floorOf = (room) => PAGE_FLOORS.findIndex((rooms) => rooms.includes(room));
const familyOf = (path) => path.split('/')[2];
const isForTests = (path) => /\.(test|bench)\.ts$|(^|\/)testing\//.test(path);

/** What a file imports and may not, in words. Tests may import anything. */
export function faultsOf(path, code) {
  if (isForTests(path)) return [];
  return importsOf(path, code).flatMap(({ target, isType }) => {
    const fault = judge(path, target, isType);
    return fault ? [`${path} imports ${target}: ${fault}.`] : [];
  });
}

function judge(path, target, isType) {
  if (isForTests(target)) return 'that is for tests';
  if (!target.endsWith('.ts')) return null;
  const [from, to] = [roomOf(path), roomOf(target)];
  if (!from) return 'its own folder is on no floor of scripts/floors.mjs';
  if (from === to) return from === 'src/layers' && familyOf(path) !== familyOf(target) ? 'another family' : null;
  if (from in OUTBUILDINGS) return OUTBUILDINGS[from].includes(to) ? null : `${from} doesn't know that`;
  if (isType && to === 'src/ui/shell' && DRIVERS.includes(from)) return null;
  return floorOf(to) >= 0 && floorOf(to) <= floorOf(from) ? null : 'imports run downwards';
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const faults = sourceFiles('src', 'contract', 'server', 'world').flatMap((path) => faultsOf(path));
  for (const fault of faults) console.error(fault);
  process.exitCode = faults.length > 0 ? 1 : 0;
}
