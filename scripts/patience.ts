// Runs before every test file. A condition that a test waits for gets a second by default, which a busy machine
// without a graphics card can spend on a single frame. Only a test that fails pays for the longer wait.
import { vi } from 'vitest';

const timeout = 20_000;
const { waitFor } = vi;
vi.waitFor = (condition, options) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout, ...options });
