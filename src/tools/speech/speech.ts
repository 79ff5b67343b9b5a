/** What the voice card shows for one result. */
export interface ResultDisplay {
  readonly title: string;
  readonly lines?: readonly string[];
  /** Short state tags, such as "stale". */
  readonly chips?: readonly { readonly label: string }[];
  readonly notes?: readonly string[];
  readonly sources?: readonly { readonly label: string }[];
  /** The notes are caveats of a count: the card must not shorten them. */
  readonly preserveNotes?: boolean;
}

/** What speech shaping adds to a tool's result. */
export interface SpeechFields {
  /** The line to speak; null when there is nothing to add. */
  say?: string | null;
  /** One sentence that says what a selected aircraft is. */
  identityLine?: string;
  display?: ResultDisplay;
  /** The entities that the result names, so that a later command can pick one by its number. */
  referents?: readonly object[];
  /** A look-up, which is not read back. */
  schedule?: 'silent';
}

export interface ResultCard {
  readonly display: ResultDisplay;
  readonly referents: readonly object[];
  /** Even an empty list replaces the numbered items. */
  readonly resultSet?: true;
}

/** Each builder declares the fields that it reads of its own tool's result. */
export type SpeechBuilder = (result: never, args: never) => SpeechFields | null | undefined;

/** What every local tool answers with. */
export interface Outcome {
  readonly ok?: boolean;
  readonly cancelled?: boolean;
  readonly error?: string | null;
}
