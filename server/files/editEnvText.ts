import { parseEnv } from 'node:util';

/** Changes variables in the text of an `.env` file, removes those that are null, and leaves every other line alone. */
export function editEnvText(text: string, changes: Readonly<Record<string, string | null>>): string {
  const open = new Map(Object.entries(changes));
  const write = (name: string) => {
    const value = open.get(name);
    open.delete(name);
    return value ? [`${name}=${quote(value)}`] : [];
  };
  const lines = text === '' ? [] : text.replace(/\r?\n$/, '').split('\n');
  const edited = lines.flatMap((line) => (Object.hasOwn(changes, nameIn(line)) ? write(nameIn(line)) : [line]));
  edited.push(...[...open.keys()].flatMap(write));
  const result = edited.map((line) => `${line}\n`).join('');
  checkEdit(text, result, changes);
  return result;
}

const nameIn = (line: string) => /^\s*(?:export\s+)?([\w.-]+)\s*=/.exec(line)?.[1] ?? '';

function quote(value: string): string {
  if (/^[\w.:/+=|@-]*$/.test(value)) return value;
  const mark = [`'`, '`', '"'].find((candidate) => !value.includes(candidate)) ?? '';
  return mark + value + mark;
}

/** Values can span lines and hold what looks like another variable: better no change than a wrong one. */
function checkEdit(before: string, after: string, changes: Readonly<Record<string, string | null>>): void {
  const expected = { ...parseEnv(before), ...changes };
  const found = parseEnv(after);
  for (const name of new Set([...Object.keys(expected), ...Object.keys(found)])) {
    if ((expected[name] ?? undefined) !== found[name]) throw new Error(`The .env file can't be changed: see ${name}.`);
  }
}
