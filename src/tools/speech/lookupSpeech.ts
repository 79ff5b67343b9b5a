/** What is said and shown after a tool has read the view. */
import { capitalized } from '../../lib/capitalized.ts';
import {
  asSentence,
  clampText,
  feedStateWord,
  grouped,
  joinAnd,
  joinFirst,
  present,
  routePhrase,
  sourcesOf,
} from './phrases.ts';
import type { Outcome, SpeechFields } from './speech.ts';

interface EntityContext extends Outcome {
  selected?: {
    id?: string;
    name?: string;
    layerId?: string;
    layerName?: string;
    source?: string | null;
    properties?: Readonly<Record<string, unknown>>;
  } | null;
}

export function sayEntityContext({ ok, selected }: EntityContext): SpeechFields | null {
  if (!ok || !selected) return null;
  const { id, layerId, properties = {} } = selected;
  const name = clampText(properties.callsign || selected.name || id || 'Selection');
  const sources = sourcesOf(selected.source);
  if (layerId !== 'flights' && layerId !== 'military') {
    return { say: null, display: { title: name, lines: present([selected.layerName]), sources } };
  }
  const route = routePhrase(properties);
  const registration = clampText(properties.registration, 16);
  const operator = clampText(properties.operator, 32) || 'operator unknown';
  const type = clampText(properties.type, 32) || 'type unknown';
  return {
    say: null,
    identityLine: asSentence(`${name}, ${operator}, ${type}, ${route ?? 'no route on file'}`) ?? undefined,
    display: {
      title: name,
      lines: present([registration && `Registration ${registration}`, route && `Route ${route}`]),
      sources,
    },
    referents: [{ n: 1, id, label: name, layerId }],
  };
}

interface ViewState extends Outcome {
  camera?: { heightM?: number | null } | null;
  style?: string | null;
  layers?: readonly { name: string; enabled: boolean; count?: number | null; feedState?: string | null }[];
}

export function sayViewState({ ok, camera, style, layers = [] }: ViewState): SpeechFields | null {
  if (!ok) return null;
  const enabled = layers.filter((layer) => layer.enabled);
  const names = enabled.map(({ name }) => clampText(name, 24));
  const troubled = enabled
    .filter(({ feedState }) => feedStateWord(feedState))
    .map(({ name, feedState }) => `${clampText(name, 24)} ${feedStateWord(feedState)}`);
  const sentences = present([
    cameraPhrase(camera?.heightM ?? Number.NaN),
    `${clampText(style || 'normal', 20)} style`,
    names.length > 0 ? `${joinFirst(names, 4)} on` : 'no layers on',
    joinAnd(troubled.slice(0, 2)),
  ]);
  return {
    schedule: 'silent',
    say: sentences.map((sentence) => asSentence(capitalized(sentence))).join(' '),
    display: {
      title: 'View state',
      lines: enabled.map(
        ({ name, count, feedState }) => `${clampText(name, 32)} · ${count ?? 0} · ${feedState ?? 'nominal'}`,
      ),
    },
  };
}

function cameraPhrase(heightM: number): string | null {
  if (!Number.isFinite(heightM)) return null;
  return `Camera ${heightM >= 1000 ? `${grouped(Math.round(heightM / 1000))} km` : `${Math.round(heightM)} m`} up`;
}
