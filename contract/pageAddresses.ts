/**
 * Outside services that the page calls by itself. Each can be replaced by a server setting of the given name;
 * the server then tells the page in its `zlm-env` block. Addresses end without a slash.
 */
export const PAGE_ADDRESSES = {
  esriImagery: {
    setting: 'ZLM_ESRI_IMAGERY_URL',
    url: 'https://services.arcgisonline.com/ArcGIS/rest/services/World_Imagery/MapServer',
  },
  osmTiles: { setting: 'ZLM_OSM_TILES_URL', url: 'https://tile.openstreetmap.org' },
  keylessTerrain: { setting: 'ZLM_TERRAIN_URL', url: 'https://terrain.reearth.land/cesium-mesh/ellipsoid' },
  vectorTiles: { setting: 'ZLM_VECTOR_TILES_URL', url: 'https://tiles.openfreemap.org/planet' },
  photon: { setting: 'ZLM_PHOTON_URL', url: 'https://photon.komoot.io' },
  nominatim: { setting: 'ZLM_NOMINATIM_URL', url: 'https://nominatim.openstreetmap.org' },
  googleGeocoding: { setting: 'ZLM_GOOGLE_GEOCODING_URL', url: 'https://maps.googleapis.com/maps/api/geocode' },
  alprTiles: { setting: 'ZLM_ALPR_TILES_URL', url: 'https://deflock.dontgetflocked.com' },
  alprSpareTiles: { setting: 'ZLM_ALPR_SPARE_TILES_URL', url: 'https://tiles.dontgetflocked.com' },
  cesiumIon: { setting: 'ZLM_CESIUM_ION_URL', url: 'https://api.cesium.com' },
  googleTiles: { setting: 'ZLM_GOOGLE_TILES_URL', url: 'https://tile.googleapis.com' },
  earthquakes: {
    setting: 'EARTHQUAKE_FEED_URL',
    url: 'https://earthquake.usgs.gov/earthquakes/feed/v1.0/summary/all_day.geojson',
  },
  openAi: { setting: 'ZLM_OPENAI_URL', url: 'https://api.openai.com/v1' },
  firms: { setting: 'ZLM_FIRMS_URL', url: 'https://firms.modaps.eosdis.nasa.gov' },
  tomTom: { setting: 'ZLM_TOMTOM_URL', url: 'https://api.tomtom.com' },
  mapillaryGraph: { setting: 'ZLM_MAPILLARY_GRAPH_URL', url: 'https://graph.mapillary.com' },
  cmrSearch: { setting: 'ZLM_CMR_SEARCH_URL', url: 'https://cmr.earthdata.nasa.gov/search' },
  gibsTiles: { setting: 'ZLM_GIBS_TILE_HOST', url: 'https://gibs-{s}.earthdata.nasa.gov' },
  gibsSnapshot: { setting: 'ZLM_GIBS_SNAPSHOT_URL', url: 'https://wvs.earthdata.nasa.gov/api/v1/snapshot' },
  // Asked only when a witness post of the flood's pack is shown or warmed.
  youTube: { setting: 'ZLM_YOUTUBE_URL', url: 'https://www.youtube.com' },
  youTubeEmbeds: { setting: 'ZLM_YOUTUBE_EMBED_URL', url: 'https://www.youtube-nocookie.com' },
  youTubeThumbnails: { setting: 'ZLM_YOUTUBE_THUMBNAILS_URL', url: 'https://i.ytimg.com' },
  facebook: { setting: 'ZLM_FACEBOOK_URL', url: 'https://www.facebook.com' },
  facebookSdk: { setting: 'ZLM_FACEBOOK_SDK_URL', url: 'https://connect.facebook.net/en_US/sdk.js' },
  xWidgets: { setting: 'ZLM_X_WIDGETS_URL', url: 'https://platform.twitter.com/widgets.js' },
  // Only linked to.
  earthquakeSite: { setting: 'ZLM_USGS_SITE_URL', url: 'https://earthquake.usgs.gov' },
  mapillarySite: { setting: 'ZLM_MAPILLARY_SITE_URL', url: 'https://www.mapillary.com' },
  hurricaneSite: { setting: 'ZLM_NHC_SITE_URL', url: 'https://www.nhc.noaa.gov' },
  incidentPages: { setting: 'ZLM_INCIDENT_PAGE_BASE_URL', url: 'https://inciweb.wildfire.gov' },
} as const satisfies Record<string, PageAddress>;

export interface PageAddress {
  readonly setting: string;
  readonly url: string;
}

export type PageAddressName = keyof typeof PAGE_ADDRESSES;

/** What the server writes into the page's `zlm-env` block. */
export interface PageEnvironment {
  /** Values of the provider keys that run in the browser, by variable name; used where the user stored none. */
  readonly keys: Readonly<Record<string, string>>;
  /** Only the addresses that a setting replaces. */
  readonly addresses: Partial<Record<PageAddressName, string>>;
  /** Foreign origins that may drive an embedded page. */
  readonly embedOrigins: readonly string[];
  /** The server has a key of its own, with which it can ask Google's geocoder for the page. */
  readonly hasGoogleGeocoder?: boolean;
  /** A browser with this word in its user agent is shown no players of other sites. */
  readonly noPlayersUserAgent?: string;
}
