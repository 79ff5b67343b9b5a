/*
 * Hands made-up source text to `faultsOf`, so the named files needn't exist, and counts the
 * messages without comparing their wording.
 */
import { expect, test } from 'vitest';
import { faultsOf } from './floors.mjs';

// The import is resolved against the path beside it: from `src/layers/tides/a.ts`,
// `../aircraft/b.ts` becomes `src/layers/aircraft/b.ts`, which is another family.
test.each([
  ['another family', 'src/layers/tides/a.ts', "import { b } from '../aircraft/b.ts';", 1],
  ['a layer, the start', 'src/layers/tides/a.ts', "import type { B } from '../../start/b.ts';", 1],
  ['a panel, the shell', 'src/ui/tides/a.ts', "import {\n  type B,\n} from '../shell/b.ts';", 1],
  ['the page, the server', 'src/app/a.ts', "export { b } from '../../server/b.ts';", 1],
  ['a layer, the world', 'src/layers/tides/a.ts', "await import('../../../world/b.ts');", 1],
  ['the contract, the page', 'contract/a.ts', "import '../src/lib/b.ts';", 1],
  ['the product, a test helper', 'src/data/a.ts', "import { b } from './testing/b.ts';", 1],
  ['downwards', 'src/layers/tides/a.ts', "import { b } from '../../data/b.ts';", 0],
  ['a test, anything', 'server/a.test.ts', "import { b } from '../world/b.ts';", 0],
])('%s', (_, path, code, faults) => {
  expect(faultsOf(path, code)).toHaveLength(faults);
});
