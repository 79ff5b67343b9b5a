/** The part of JSON Schema that the local tools' parameters use, with short builders. */

export interface ParameterSchema {
  readonly type?: 'object' | 'string' | 'number' | 'integer' | 'boolean' | 'array';
  readonly description?: string;
  readonly properties?: Readonly<Record<string, ParameterSchema>>;
  readonly required?: readonly string[];
  readonly additionalProperties?: false;
  readonly enum?: readonly (string | number)[];
  readonly minimum?: number;
  readonly maximum?: number;
  readonly minLength?: number;
  readonly maxLength?: number;
  readonly pattern?: string;
  readonly items?: ParameterSchema;
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly anyOf?: readonly ParameterSchema[];
}

export const NUMBER: ParameterSchema = { type: 'number' };
export const BOOLEAN: ParameterSchema = { type: 'boolean' };

export function record(properties: Record<string, ParameterSchema> = {}, required?: string[]): ParameterSchema {
  return { type: 'object', properties, ...(required && { required }), additionalProperties: false };
}

export function text(maxLength?: number): ParameterSchema {
  return { type: 'string', ...(maxLength && { maxLength }) };
}

export function oneOf(values: readonly string[]): ParameterSchema {
  return { type: 'string', enum: [...values] };
}

export function between(minimum: number, maximum: number, type: 'number' | 'integer' = 'number'): ParameterSchema {
  return { type, minimum, maximum };
}
