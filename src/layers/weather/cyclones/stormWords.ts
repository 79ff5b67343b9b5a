import type { StormRecord } from '../../../../contract/cyclones.ts';

const CYCLONE_CLASSIFICATIONS: ReadonlyMap<string, string> = new Map([
  ['PTC', 'Post-tropical cyclone'],
  ['PC', 'Potential tropical cyclone'],
  ['HU', 'Hurricane'],
  ['TY', 'Typhoon'],
  ['TS', 'Tropical storm'],
  ['TD', 'Tropical depression'],
  ['STS', 'Subtropical storm'],
  ['STD', 'Subtropical depression'],
]);

const BASINS: ReadonlyMap<string, string> = new Map([
  ['AL', 'Atlantic'],
  ['EP', 'Eastern Pacific'],
  ['CP', 'Central Pacific'],
]);

/** In words, as people ask for it. */
export function classificationOf({ classification }: StormRecord): string {
  return CYCLONE_CLASSIFICATIONS.get(classification) ?? classification;
}

export function basinOf({ basin }: StormRecord): string {
  return BASINS.get(basin) ?? basin;
}
