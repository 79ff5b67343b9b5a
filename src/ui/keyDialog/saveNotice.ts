import { KEY_NAMES, type KeyName } from '../../app/keys/keyStore.ts';
import { SERVER_KEYS } from './keyCatalogue.ts';

export interface KeyChanges {
  /** Stored or removed. */
  readonly changed: readonly KeyName[];
  /** The browser would not store them. */
  readonly refused: readonly KeyName[];
  /** Of those changed, the ones that now have a value. */
  readonly added: readonly KeyName[];
}

export interface SaveNotice {
  readonly text: string;
  /** The text ends by asking whether to reload the page. */
  readonly asksForReload: boolean;
  /** Some keys help only where the server has them. */
  readonly needsProviderSettings: boolean;
}

const ENGINE_KEYS: readonly KeyName[] = [KEY_NAMES.GOOGLE_MAPS, KEY_NAMES.CESIUM_ION];
/** They travel with every request to the companion server. */
const TELEMETRY_KEYS: readonly KeyName[] = [KEY_NAMES.AISSTREAM, KEY_NAMES.NASA_FIRMS, KEY_NAMES.TOMTOM];

/** Tells what was saved, and what is still to do before the keys work. */
export function describeSave({ changed, refused, added }: KeyChanges): SaveNotice {
  const hasChanged = (keys: readonly KeyName[]) => changed.some((key) => keys.includes(key));
  const question = hasChanged(ENGINE_KEYS)
    ? 'Globe 3D map engine keys have been updated. Reload the page now to apply the new 3D engine?'
    : hasChanged([KEY_NAMES.MAPILLARY])
      ? 'The street-level key has been updated. Reload the page now to apply it?'
      : '';
  const telemetry = hasChanged(TELEMETRY_KEYS) ? ' Telemetry layers will use the updated credentials.' : '';
  const forServer = added.filter((key) => SERVER_KEYS.includes(key));
  const lines = [
    refused.length > 0 && `This browser is blocking storage, so ${refused.join(', ')} could not be saved.`,
    changed.length > 0 && !question && `✓ Configuration saved!${telemetry}`,
    forServer.length > 0 && `Only the server can use ${forServer.join(', ')}: paste it under POWER UP, too.`,
    question,
  ];
  return {
    text: lines.filter(Boolean).join('\n\n'),
    asksForReload: question !== '',
    needsProviderSettings: forServer.length > 0,
  };
}
