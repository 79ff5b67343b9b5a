import { type Cartesian3, Color, CustomDataSource, type Entity, HeightReference } from '@cesium/engine';
import type { EntityContext } from '../../../overlay/selection/entityContext.ts';
import { groundFill, groundLine } from '../groundShapes.ts';
import {
  colorFor,
  INSTALLATIONS_LAYER_ID,
  type InstallationRecord,
  installationSourceLabel,
  polygonsOf,
} from './installationRecord.ts';

const MAX_RENDERED_FOOTPRINTS = 700;

interface Drawn {
  readonly key: string;
  readonly dot: Entity;
  readonly outlines: readonly Entity[];
  isSelected?: boolean;
}

/** The site that an outline, a fill, a dot or a marker belongs to. */
export function installationIdOf(pickedId: string): string {
  return pickedId.replace(/:(outline|selected-fill):\d+$/, '');
}

/** Each site's outline and dot, and the fill of the selected one. What hasn't changed isn't made anew. */
export function createFootprints(context: EntityContext, positionOf: (record: InstallationRecord) => Cartesian3) {
  const dataSource = new CustomDataSource(INSTALLATIONS_LAYER_ID);
  const { entities } = dataSource;
  const drawn = new Map<string, Drawn>();
  let fill = { key: '', entities: [] as Entity[] };

  function add(record: InstallationRecord): Drawn {
    const { id, name, latitude, longitude } = record;
    const color = Color.fromCssColorString(colorFor(record)).withAlpha(0.85);
    const lines = record.outlineLines ?? polygonsOf(record).flat();
    const outlines = lines.map((line, index) => entities.add(groundLine(`${id}:outline:${index}`, line, color)));
    const dot = entities.add({
      id,
      position: positionOf(record),
      point: {
        show: !record.namedArea, // a named site has a marker
        heightReference: HeightReference.CLAMP_TO_GROUND,
        outlineColor: Color.BLACK.withAlpha(0.8),
        outlineWidth: 1,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      },
    });
    const { memberNames = [], primaryType = null, placeTypes = [], validation, retrievedAt } = record;
    context.registerEntityContext(dot, {
      id,
      layerId: INSTALLATIONS_LAYER_ID,
      layerName:
        record.kind === 'place_candidate' ? 'Military Site Search Candidates' : 'Mapped Military Installations',
      source: installationSourceLabel(record),
      label: name,
      latitude,
      longitude,
      properties: { class: record.class, memberNames, primaryType, placeTypes, validation, retrievedAt },
    });
    return { key: renderKey(record), dot, outlines };
  }

  function syncSelectionFill(record: InstallationRecord | undefined): void {
    const key = record ? `${record.id}|${renderKey(record)}` : '';
    if (key === fill.key) return;
    for (const entity of fill.entities) entities.remove(entity);
    fill = { key, entities: [] };
    if (!record) return;
    const color = Color.fromCssColorString(colorFor(record)).withAlpha(0.22);
    fill.entities = polygonsOf(record).map((polygon, index) =>
      entities.add(groundFill(`${record.id}:selected-fill:${index}`, polygon, color)),
    );
  }

  return {
    dataSource,
    dotOf: (id: string) => drawn.get(id)?.dot,
    /** `beforeForgetting` runs when the new sites are registered, and the old ones still are. */
    draw(records: readonly InstallationRecord[], selected?: InstallationRecord, beforeForgetting?: () => void): void {
      const shaped = records.filter(({ pointOnly }) => !pointOnly).slice(0, MAX_RENDERED_FOOTPRINTS);
      const wanted = new Map((selected ? [...shaped, selected] : shaped).map((record) => [record.id, record]));
      for (const [id, { key, dot, outlines }] of drawn) {
        const record = wanted.get(id);
        if (record && renderKey(record) === key) continue;
        for (const entity of [dot, ...outlines]) entities.remove(entity);
        drawn.delete(id);
      }
      entities.suspendEvents();
      for (const [id, record] of wanted) {
        const site = drawn.get(id) ?? add(record);
        drawn.set(id, site);
        const isSelected = record === selected;
        if (site.isSelected === isSelected) continue;
        site.isSelected = isSelected;
        const color = isSelected ? Color.WHITE : Color.fromCssColorString(colorFor(record));
        Object.assign(site.dot.point!, { pixelSize: isSelected ? 13 : 9, color });
      }
      entities.resumeEvents();
      syncSelectionFill(selected);
      beforeForgetting?.();
      context.removeEntityContextsForLayer(INSTALLATIONS_LAYER_ID, { retainIds: new Set(drawn.keys()) });
    },
  };
}

function renderKey(record: InstallationRecord): string {
  const polygons = polygonsOf(record);
  const lines = record.outlineLines ?? [];
  const points = [...polygons.flat(), ...lines].reduce((sum, line) => sum + line.length, 0);
  const place = [record.latitude.toFixed(6), record.longitude.toFixed(6)];
  return [...place, record.class, record.kind, record.name, polygons.length, lines.length, points].join('|');
}
