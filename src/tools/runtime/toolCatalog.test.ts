import { expect, test } from 'vitest';
import { objectSchema } from '../../../contract/tools/queryArguments.ts';
import { QUERY_TOOLS, voiceQueryToolDeclarations } from '../../../contract/tools/queryTools.ts';
import { validateArguments } from '../../../contract/tools/toolSchema.ts';
import { LiveSourceError } from '../../app/sources/liveSource.ts';
import { coreTools } from '../queries/coreTools.ts';
import { defineTool, type ToolOptions } from './defineTool.ts';
import { createToolServices } from './services/toolServices.ts';
import { catalogForSurface, composeCatalog, type ToolInterceptor } from './toolCatalog.ts';

const tool = (name: string, more: object | Partial<ToolOptions<unknown, object>> = {}) =>
  defineTool({
    name,
    title: 'A tool',
    description: 'Does it.',
    inputSchema: { type: 'object' },
    run: async () => ({ summary: name, data: {} }),
    ...more,
  });

test.each([
  [{ name: 'Loud' }, 'Invalid tool name: Loud'],
  [
    { inputSchema: { type: 'object', properties: { a: { type: 'string', oneOf: [] } } } },
    't.inputSchema.a uses unsupported keyword oneOf',
  ],
  [{ inputSchema: { type: 'string' } }, 't.inputSchema must describe an object'],
  [{ ui: { visibility: [] } }, 't.ui.visibility must list model and/or app'],
  [{ ui: {} }, 't.ui needs a resourceUri or a visibility'],
])('refuses the definition %j', (more, message) => expect(() => tool('t', more)).toThrow(message));

test('tells all that is wrong with the arguments at once', () => {
  const schema = objectSchema(
    {
      n: { type: 'integer', maximum: 200 },
      kind: { type: 'string', enum: ['a'] },
      list: { type: 'array', maxItems: 1, items: { type: 'boolean' } },
      area: { type: 'object' },
    },
    'n',
  );
  expect(validateArguments(schema, { n: 200 })).toEqual([]);
  expect(validateArguments(schema, [])).toEqual(['arguments must be an object']);
  expect(validateArguments(schema, { n: 200.5 })).toEqual([
    'arguments.n must be an integer',
    'arguments.n must be at most 200',
  ]);
  expect(validateArguments(schema, { kind: 1, list: [true, 0], area: null, constructor: 1 })).toEqual([
    'arguments is missing n',
    'arguments.kind must be a string',
    'arguments.kind must be one of "a"',
    'arguments.list must have at most 1 items',
    'arguments.list[1] must be true or false',
    'arguments.area must be an object',
    'arguments has unknown property constructor',
  ]);
});

test('a replacement keeps its place, and a tool without its service is left out', async () => {
  const tools = [tool('a'), tool('b', { requires: ['feed'] }), tool('c'), tool('a', { title: 'Second' })];
  expect(() => composeCatalog({ tools })).toThrow('Duplicate tool name: a');
  const catalog = composeCatalog({ tools, replace: ['a'], services: { feed: null } });
  expect(catalog.list().map(({ name, title }) => `${name} ${title}`)).toEqual(['a Second', 'c A tool']);
  await expect(catalog.call('b')).rejects.toMatchObject({ code: 'unsupported' });
});

test('a nested call passes the interceptors again, and reaches a tool that the surface hides', async () => {
  const seen: string[] = [];
  const noting =
    (mark: string): ToolInterceptor =>
    (context, next) => {
      seen.push(`${mark} ${context.tool.name} ${context.parent}`);
      return next(context);
    };
  const outer = defineTool({ ...tool('outer'), run: (_args, { tools }) => tools.call('find_aircraft') });
  const voice = catalogForSurface(
    composeCatalog({ tools: [outer, tool('find_aircraft')], interceptors: [noting('A'), noting('B')] }),
    'voice',
  );
  await expect(voice.call('find_aircraft')).rejects.toThrow('No tool named find_aircraft is available');
  expect((await voice.call('outer')).summary).toBe('find_aircraft');
  expect(seen).toEqual(['A outer undefined', 'B outer undefined', 'A find_aircraft outer', 'B find_aircraft outer']);
});

test.each([
  [
    () => Promise.reject(new LiveSourceError('limited', 'Slow down', { retryAfterMs: 1500 })),
    { code: 'retry_later', retryAfterSeconds: 2 },
  ],
  [() => Promise.reject(new LiveSourceError('denied', 'No')), { code: 'unavailable', retryAfterSeconds: null }],
  [async () => ({ summary: 'Fine.' }), { message: 't returned no summary or data' }],
  [
    async () => ({ summary: '', data: {}, images: [{ mimeType: 'image/png' }] }),
    { message: 't returned malformed images' },
  ],
])('a failing run gives the right error (%#)', (run, error) =>
  expect(composeCatalog({ tools: [tool('t', { run })] }).call('t')).rejects.toMatchObject(error),
);

test('the voice model is told of exactly the tools that the page can run', () => {
  const catalog = composeCatalog({
    tools: coreTools,
    services: createToolServices({ fetchImpl: fetch, appUrl: 'http://a.example' }),
  });
  const namesOf = (tools: readonly { name: string }[]) => tools.map(({ name }) => name);
  expect(namesOf(catalog.list())).toEqual(Object.keys(QUERY_TOOLS));
  expect(namesOf(voiceQueryToolDeclarations())).toEqual(namesOf(catalogForSurface(catalog, 'voice').list()));
  expect([voiceQueryToolDeclarations().length, catalogForSurface(catalog, 'mcp').list().length]).toEqual([25, 30]);
  expect(JSON.stringify(voiceQueryToolDeclarations())).not.toContain('get_cctv_snapshot');
  expect(
    catalogForSurface(catalog, 'voice', { get_hud_caption: { voice: true } }).get('get_hud_caption'),
  ).toBeDefined();
});
