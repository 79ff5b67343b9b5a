import { isRecord } from '../values.ts';

/** The small part of JSON Schema in which the agent's tools describe their arguments. */

const SCHEMA_TYPES = ['object', 'array', 'string', 'number', 'integer', 'boolean'] as const;

export interface ToolSchema {
  readonly type: (typeof SCHEMA_TYPES)[number];
  readonly description?: string;
  readonly title?: string;
  readonly properties?: Readonly<Record<string, ToolSchema>>;
  readonly required?: readonly string[];
  readonly additionalProperties?: boolean;
  readonly items?: ToolSchema;
  readonly enum?: readonly unknown[];
  readonly minimum?: number;
  readonly maximum?: number;
  readonly minLength?: number;
  readonly maxLength?: number;
  readonly pattern?: string;
  readonly minItems?: number;
  readonly maxItems?: number;
  /** For the model only: each tool applies its own defaults. */
  readonly default?: unknown;
}

const SCHEMA_KEYWORDS: readonly string[] = [
  'type',
  'description',
  'title',
  'properties',
  'required',
  'additionalProperties',
  'items',
  'enum',
  'minimum',
  'maximum',
  'minLength',
  'maxLength',
  'pattern',
  'minItems',
  'maxItems',
  'default',
] satisfies (keyof ToolSchema)[];

/** The type of a value that passed a schema written `as const`. */
export type SchemaValue<Schema> = Schema extends { enum: readonly (infer Value)[] }
  ? Value
  : Schema extends { type: 'string' }
    ? string
    : Schema extends { type: 'number' | 'integer' }
      ? number
      : Schema extends { type: 'boolean' }
        ? boolean
        : Schema extends { items: infer Item }
          ? readonly SchemaValue<Item>[]
          : Schema extends { properties: infer Properties }
            ? ObjectValue<Properties, Schema extends { required: readonly (infer Name)[] } ? Name : never>
            : Readonly<Record<string, unknown>>;

type ObjectValue<Properties, Required> = {
  readonly [Name in keyof Properties & Required]: SchemaValue<Properties[Name]>;
} & { readonly [Name in Exclude<keyof Properties, Required>]?: SchemaValue<Properties[Name]> };

/** What the model is told of a tool. */
export interface ToolDescription {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: ToolSchema;
}

export interface FunctionTool {
  readonly type: 'function';
  readonly name: string;
  readonly description: string;
  readonly parameters: ToolSchema;
}

export function toFunctionTools(
  tools: readonly ToolDescription[],
  { exclude = [] }: { exclude?: readonly string[] } = {},
): FunctionTool[] {
  return tools
    .filter(({ name }) => !exclude.includes(name))
    .map(({ name, description, inputSchema }) => ({
      type: 'function',
      name,
      description,
      parameters: JSON.parse(JSON.stringify(inputSchema)),
    }));
}

/** Throws for a schema that says anything which `validateArguments` would not enforce. */
export function checkSchema(schema: unknown, path = 'schema'): asserts schema is ToolSchema {
  if (!isRecord(schema)) throw new TypeError(`${path} must be an object`);
  const unknown = Object.keys(schema).find((key) => !SCHEMA_KEYWORDS.includes(key));
  if (unknown !== undefined) throw new TypeError(`${path} uses unsupported keyword ${unknown}`);
  const { type, pattern, additionalProperties = true, properties = {}, items } = schema as unknown as ToolSchema;
  if (!SCHEMA_TYPES.includes(type)) throw new TypeError(`${path} has unsupported type ${type}`);
  if (pattern !== undefined) RegExp(pattern, 'u');
  if (typeof additionalProperties !== 'boolean') {
    throw new TypeError(`${path}.additionalProperties must be true or false`);
  }
  for (const [name, property] of Object.entries(properties)) checkSchema(property, `${path}.${name}`);
  if (items !== undefined) checkSchema(items, `${path}[]`);
}

/** Everything that is wrong with a value, so that the model can mend it in one try. */
export function validateArguments(schema: ToolSchema, value: unknown, path = 'arguments'): string[] {
  const failures: string[] = [];
  const fail = (text: string) => failures.push(`${path} ${text}`);
  const checkBounds = (size: number, min = -Infinity, max = Infinity, verb = 'be', unit = '') => {
    if (size < min) fail(`must ${verb} at least ${min}${unit}`);
    if (size > max) fail(`must ${verb} at most ${max}${unit}`);
  };
  const { type, properties = {}, required = [], items, pattern } = schema;

  if (type === 'object') {
    if (!isRecord(value)) return [`${path} must be an object`];
    for (const name of required)
      if (!Object.hasOwn(value, name) || value[name] === undefined) fail(`is missing ${name}`);
    for (const [name, property] of Object.entries(value)) {
      if (property === undefined) continue;
      if (Object.hasOwn(properties, name))
        failures.push(...validateArguments(properties[name]!, property, `${path}.${name}`));
      else if (schema.additionalProperties === false) fail(`has unknown property ${name}`);
    }
  } else if (type === 'array') {
    if (!Array.isArray(value)) return [`${path} must be an array`];
    checkBounds(value.length, schema.minItems, schema.maxItems, 'have', ' items');
    if (items) failures.push(...value.flatMap((item, index) => validateArguments(items, item, `${path}[${index}]`)));
  } else if (type === 'string') {
    if (typeof value !== 'string') fail('must be a string');
    else {
      checkBounds(value.length, schema.minLength, schema.maxLength, 'be', ' characters');
      if (pattern !== undefined && !new RegExp(pattern, 'u').test(value)) fail(`must match ${pattern}`);
    }
  } else if (type === 'boolean') {
    if (typeof value !== 'boolean') fail('must be true or false');
  } else if (typeof value !== 'number' || !Number.isFinite(value)) fail('must be a number');
  else {
    if (type === 'integer' && !Number.isInteger(value)) fail('must be an integer');
    checkBounds(value, schema.minimum, schema.maximum);
  }

  if (schema.enum && !schema.enum.includes(value)) {
    fail(`must be one of ${schema.enum.map((allowed) => JSON.stringify(allowed)).join(', ')}`);
  }
  return failures;
}
