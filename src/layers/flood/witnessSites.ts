/** The evidence records that own a stretch of the river: the two upstream ones, then the chain downstream. */
export const WITNESS_PATH_SITE_IDS: readonly string[] = Object.freeze([
  'debris-dammed-lake',
  'second-landslide',
  'dhunche',
  'mailung-upper-trishuli',
  'mailung-bazzar',
  'dandagaun',
  'dandagaun-viewpoint',
  'betrawati-bazaar',
  'bhainse',
  'bidur-trishuli-bridge',
]);
