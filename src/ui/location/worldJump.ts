/** Ends a jump whose flight never reports back. */
const WORLD_JUMP_FALLBACK_MS = 5_200;

export interface WorldJump {
  begin(): void;
  /** Harmless when no jump runs. */
  end(): void;
}

/** A long flight, during which work that follows the view is paused. */
export function createWorldJump(onChange: (isJumping: boolean) => void): WorldJump {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function end(): void {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    onChange(false);
  }

  return {
    begin() {
      clearTimeout(timer);
      timer = setTimeout(end, WORLD_JUMP_FALLBACK_MS);
      onChange(true);
    },
    end,
  };
}
