import { marinePack, regionsPack, sanFranciscoPack } from './boundaryPacks.ts';
import type { OutsidePack } from './fetchPacks.ts';
import { CABLE_PACKS, damsPack, datacentersPack, militaryNamesPack } from './infrastructurePacks.ts';

/** The packs that the repository leaves out, one line each, in the order in which they are fetched. */
// biome-ignore format: one line each
export const OUTSIDE_PACKS: readonly OutsidePack[] = [
  marinePack,
  regionsPack,
  sanFranciscoPack,
  datacentersPack,
  damsPack,
  militaryNamesPack,
  ...CABLE_PACKS,
];
