export const MAPILLARY_COLOR = '#05cb63';
export const PICK_PREFIX = 'mly:';
/** Followed by the sequence's id; its further lines add "~1", "~2" and so on. */
export const SEQUENCE_PICK_PREFIX = `${PICK_PREFIX}seq:`;
export const IMAGE_PICK_PREFIX = `${PICK_PREFIX}img:`;
