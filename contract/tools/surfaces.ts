/** Who sees which query tool: the voice agent, or an outside host that speaks the Model Context Protocol. */

const SURFACES = ['mcp', 'voice'] as const;
export type Surface = (typeof SURFACES)[number];

/** By tool name. False switches a tool off on that surface. */
export type SurfaceTable = Readonly<Record<string, Readonly<Partial<Record<Surface, boolean>>>>>;

/** A tool that isn't listed is on both. The voice agent has local tools for what it lacks here, and sees no images. */
export const TOOL_SURFACES: SurfaceTable = Object.freeze({
  show_in_zelmora: { voice: false },
  panel_request: { voice: false },
  next_satellite_pass: { voice: false },
  get_weather_map: { voice: false },
  get_recent_imagery: { voice: false },
  get_cctv_snapshot: { voice: false },
  get_hud_caption: { voice: false, mcp: false },
  aircraft_in_area: { voice: false },
  vessels_in_area: { voice: false },
  find_aircraft: { voice: false },
  find_vessel: { voice: false },
  get_earthquakes: { voice: false },
  get_active_fires: { voice: false },
  find_infrastructure: { voice: false },
  satellites_overhead: { voice: false },
  search_places: { mcp: false },
  places_nearby: { mcp: false },
  plan_route: { mcp: false },
  get_weather: { mcp: false },
  get_wind: { mcp: false },
  get_regional_brief: { mcp: false },
  find_radio_stations: { mcp: false },
  get_bike_share: { mcp: false },
  get_transit_vehicles: { mcp: false },
});

export function toolsForSurface<Tool extends { readonly name: string }>(
  tools: readonly Tool[],
  surface: Surface,
  overrides: SurfaceTable = {},
): Tool[] {
  if (!SURFACES.includes(surface)) throw new TypeError(`Unknown tool surface: ${surface}`);
  for (const [name, override] of Object.entries(overrides)) {
    if (!tools.some((tool) => tool.name === name)) throw new TypeError(`Unknown tool: ${name}`);
    const unknown = Object.keys(override).find((key) => !SURFACES.includes(key as Surface));
    if (unknown !== undefined) throw new TypeError(`Unknown tool surface for ${name}: ${unknown}`);
  }
  return tools.filter(({ name }) => (overrides[name]?.[surface] ?? TOOL_SURFACES[name]?.[surface]) !== false);
}
