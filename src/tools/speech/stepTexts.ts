/** How a running tool call is named: on the voice card, and aloud. The arguments are the model's, and unchecked. */
import { clampText, joinAnd, present, titleLabel } from './phrases.ts';

type Args = Readonly<Record<string, unknown>>;

const PROGRESS_STEP_LABELS: Readonly<Record<string, string>> = {
  resolve: 'Finding places',
  outline: 'Tracing outline',
  search: 'Looking up place',
  fly: 'Flying',
  layer: 'Turning on layer',
  refresh: 'Loading aircraft',
  nearest: 'Picking nearest',
};

export function actionCardTitle(tool: string, args: Args = {}): string {
  switch (tool) {
    case 'annotate_map': {
      const labels = annotationLabels(args);
      if (labels.length === 0) return 'Mark the map';
      return `Mark ${joinAnd(labels.slice(0, 2))}${labels.length > 2 ? ` +${labels.length - 2}` : ''}`;
    }
    case 'fly_to_location':
      return `Fly to ${titleLabel(args.query || args.locationId || 'location', 40)}`;
    case 'select_nearest_aircraft':
      return `Nearest aircraft to ${titleLabel(args.locationQuery || args.locationId || 'here', 32)}`;
    case 'set_layer_visibility':
      return `${titleLabel(args.layerId || 'Layer', 32)} ${args.enabled === false ? 'off' : 'on'}`;
    case 'get_entity_context':
      return 'Read the view';
    case 'get_current_view_state':
      return 'Check view state';
    case 'frame_overhead':
      return `Frame ${clampText(args.target || 'flights', 24)}`;
    default:
      return clampText(tool.replaceAll('_', ' '), 40);
  }
}

export function progressSubject(tool: string, args: Args = {}): string {
  if (tool === 'annotate_map') return annotationLabels(args)[0] ?? '';
  if (tool === 'fly_to_location') return titleLabel(args.query || args.locationId, 32);
  if (tool === 'select_nearest_aircraft') return titleLabel(args.locationQuery || args.locationId, 32);
  return '';
}

export function progressStepLabel(step?: string | null, label?: string | null): string {
  const name = step ? (PROGRESS_STEP_LABELS[step] ?? clampText(step, 24)) : 'Working';
  return label ? `${name}: ${clampText(label, 32)}` : name;
}

/** Null for a step that isn't worth saying. */
export function progressPhrase(step: string | null, label?: string | null): string | null {
  const subject = clampText(label, 32);
  switch (step) {
    case 'resolve':
      return subject ? `Finding ${subject} on the map.` : 'Finding those places.';
    case 'search':
      return subject ? `Looking up ${subject}.` : null;
    case 'fly':
      return subject ? `Heading to ${subject}.` : null;
    case 'layer':
      return subject ? `Turning on ${subject}.` : null;
    case 'refresh':
      return 'Loading aircraft there.';
    case 'nearest':
      return 'Picking the nearest aircraft.';
    case 'still':
      return `Still working on ${subject || 'it'}.`;
    default:
      return null;
  }
}

function annotationLabels(args: Args): string[] {
  const stops = (points: unknown) => present(listed(points).map((point) => clampText(point?.target))).join(' → ');
  return present(
    listed(args.annotations).map((mark) => clampText(mark?.label || mark?.target || stops(mark?.points), 40)),
  );
}

const listed = (value: unknown): readonly (Args | null)[] => (Array.isArray(value) ? value : []);
