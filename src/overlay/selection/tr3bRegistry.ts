/** The aircraft that the user has declared to be TR-3Bs. They stay so until the user restores them or the page ends. */
const converted = new Set<string>();

const TR3B_TYPE_LABEL = 'TR-3B';
export const TR3B_CLASS = 'tr3b';

type AircraftId = string | null | undefined;

export function isTr3b(id: AircraftId): boolean {
  return converted.has(normalized(id));
}

/** Answers what the aircraft is afterwards. */
export function setTr3b(id: AircraftId, on: boolean): boolean {
  const key = normalized(id);
  if (key && on === true) converted.add(key);
  else converted.delete(key);
  return converted.has(key);
}

export function toggleTr3b(id: AircraftId): boolean {
  return setTr3b(id, !isTr3b(id));
}

/** @public */
export function tr3bConvertedIds(): string[] {
  return [...converted];
}

export function tr3bCount(): number {
  return converted.size;
}

/** @public */
export function clearTr3bRegistry(): void {
  converted.clear();
}

/** `hot` is the look under an infrared style. */
export function tr3bIconKind<Kind extends string>(
  id: AircraftId,
  kind: Kind,
  { hot = false }: { hot?: boolean } = {},
): Kind | 'tr3b' | 'tr3bHot' {
  if (!isTr3b(id)) return kind;
  return hot === true ? 'tr3bHot' : 'tr3b';
}

export function tr3bTypeLabel(id: AircraftId, fallback: string | null = null): string | null {
  return isTr3b(id) ? TR3B_TYPE_LABEL : fallback;
}

function tr3bAircraftClass(id: AircraftId, fallback: string | null = null): string | null {
  return isTr3b(id) ? TR3B_CLASS : fallback;
}

function normalized(id: AircraftId): string {
  return String(id ?? '')
    .trim()
    .toLowerCase();
}

/** What layers are handed. */
export const tr3bRegistry = Object.freeze({
  isTr3b,
  tr3bIconKind,
  tr3bTypeLabel,
  tr3bAircraftClass,
});

export type AircraftPresentation = typeof tr3bRegistry;
