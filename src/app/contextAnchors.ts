/** Global Context and Space Missions: each starts a context mode, which switches the other layers off as it comes. */
export const CONTEXT_ANCHOR_LAYERS: readonly string[] = ['military-awareness', 'rocket-launches'];
