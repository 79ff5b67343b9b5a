import type { LayerParams } from './dataLayer.ts';

/** What a layer wants under its row in the data panel while it is on. */
export interface RowControls {
  /** The layer has a readout elsewhere, so its row shows neither count nor controls. */
  readonly readout?: boolean;
  readonly chips?: readonly OptionChip[];
  readonly legend?: readonly LegendEntry[];
  /** May hold line breaks. */
  readonly info?: string;
  readonly infoTitle?: string;
  readonly list?: RowList;
  /** For the readout. */
  readonly summary?: unknown;
}

/** A small button that switches one option. */
export interface OptionChip {
  readonly id: string;
  readonly label: string;
  readonly active?: boolean;
  /** Such as "loading" or "error"; the style knows it as `chip-<state>`. */
  readonly state?: string;
  readonly color?: string;
  readonly title?: string;
  readonly disabled?: boolean;
  readonly busy?: boolean;
  /** Set when the chip is pressed, unless it brings a function of its own. */
  readonly params?: LayerParams;
  readonly onClick?: () => void;
}

export interface LegendEntry {
  readonly label: string;
  readonly color: string;
  readonly count?: number | null;
  readonly blurb?: string;
}

export interface RowList {
  readonly ariaLabel?: string;
  readonly items: readonly RowListItem[];
}

export interface RowListItem {
  readonly id: string;
  /** Short, before the text: a number or a time. */
  readonly lead?: string;
  readonly text?: string;
  readonly disabled?: boolean;
  readonly active?: boolean;
  /** Marks the current step. */
  readonly current?: boolean;
  readonly params?: LayerParams;
}
