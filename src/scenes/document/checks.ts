import { isRecord } from '../../../contract/values.ts';
import { SCENE_PROJECT_LIMITS } from './sceneProject.ts';

/** The first thing found wrong in a project, a bundle or a pack, and where. */
export class SceneDocumentError extends Error {
  override readonly name = 'SceneDocumentError';
  readonly path: string;

  constructor(path: string, message: string) {
    super(`${path}: ${message}`);
    this.path = path;
  }
}

export type Fields = Record<string, unknown>;
export type Check = (value: unknown, path: string) => unknown;

const MAX_TEXT = 256;
const MAX_LONG_TEXT = 4096;
export const HEIGHT_RANGE_M = [-12_000, 1_000_000_000] as const;
const UNSAFE_KEYS = new Set(['__proto__', 'constructor', 'prototype']);
const ASSET_SEGMENT = /^[a-zA-Z0-9_-][a-zA-Z0-9_.-]*$/;

export function throwDocumentError(path: string, message: string): never {
  throw new SceneDocumentError(path, message);
}

export function expectObject(value: unknown, path: string): Fields {
  return isRecord(value) ? value : throwDocumentError(path, 'expected an object');
}

export function expectOnlyFields(value: unknown, path: string, allowed: readonly string[]): Fields {
  const object = expectObject(value, path);
  const stray = Object.keys(object).find((key) => !allowed.includes(key));
  return stray === undefined ? object : throwDocumentError(`${path}.${stray}`, 'unsupported field');
}

export function expectText(value: unknown, path: string, max = MAX_TEXT): string {
  if (typeof value === 'string' && value.trim() && value.length <= max) return value;
  return throwDocumentError(path, `expected nonempty text, at most ${max} characters`);
}

export function expectLongText(value: unknown, path: string): string {
  return expectText(value, path, MAX_LONG_TEXT);
}

export function expectBoolean(value: unknown, path: string): boolean {
  return typeof value === 'boolean' ? value : throwDocumentError(path, 'expected a boolean');
}

/** With `legacy`, a number may be written as text, as versions 1 and 2 did. */
export function expectNumberInRange(value: unknown, path: string, min: number, max: number, legacy = false): number {
  const number = legacy && typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof number === 'number' && number >= min && number <= max) return number;
  return throwDocumentError(path, `expected a number from ${min} to ${max}`);
}

export function inRange(min: number, max: number, legacy = false): Check {
  return (value, path) => expectNumberInRange(value, path, min, max, legacy);
}

export function checkOptional(object: Fields, key: string, path: string, check: Check): void {
  if (Object.hasOwn(object, key)) check(object[key], `${path}.${key}`);
}

export function expectArray(value: unknown, path: string, max: number = SCENE_PROJECT_LIMITS.collection): unknown[] {
  if (Array.isArray(value) && value.length <= max) return value;
  return throwDocumentError(path, `expected an array of at most ${max} entries`);
}

/** Checks each entry of an array field, if the field is there. */
export function checkEach(object: Fields, key: string, path: string, max: number, check: Check): void {
  checkOptional(object, key, path, (list, at) => {
    for (const [index, entry] of expectArray(list, at, max).entries()) check(entry, `${at}[${index}]`);
  });
}

export function expectTextArray(value: unknown, path: string): string[] {
  return expectArray(value, path).map((entry, index) => expectText(entry, `${path}[${index}]`));
}

export function expectUniqueId(object: Fields, path: string, seen: Set<string>): void {
  checkOptional(object, 'id', path, (value, at) => {
    const id = expectText(value, at);
    if (seen.has(id)) throwDocumentError(at, 'duplicate ID');
    seen.add(id);
  });
}

/** Such a path can't leave the folder that it is resolved against. */
export function expectAssetPath(value: unknown, path = 'source.path'): string {
  const text = expectText(value, path, 1024);
  if (text.split('/').every((segment) => ASSET_SEGMENT.test(segment))) return text;
  return throwDocumentError(path, 'expected a relative asset path without URL syntax or traversal');
}

export function expectSourceUrl(value: unknown, path: string, expected: string): void {
  const text = expectText(value, path, 2048);
  if (!URL.canParse(text)) throwDocumentError(path, expected);
  const { protocol, username, password, search, hash } = new URL(text);
  if (protocol !== 'https:' || username || password || search || hash) {
    throwDocumentError(path, `${expected} without credentials, query or fragment`);
  }
}

export function exceedsBytes(text: string, maxBytes: number): boolean {
  return text.length > maxBytes || (text.length * 3 > maxBytes && new TextEncoder().encode(text).length > maxBytes);
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return throwDocumentError('$', 'invalid JSON');
  }
}

/** Bounds the size of a whole document, so that no later step has to. */
export function checkJsonTree(root: unknown): void {
  const { nodes, depth: maxDepth, string, collection } = SCENE_PROJECT_LIMITS;
  let count = 0;
  const walk = (value: unknown, path: string, depth: number): void => {
    if (++count > nodes || depth > maxDepth) throwDocumentError(path, 'project complexity limit exceeded');
    if (value === null || typeof value === 'boolean' || Number.isFinite(value)) return;
    if (typeof value === 'string') {
      if (value.length > string) throwDocumentError(path, 'text is too long');
      return;
    }
    if (typeof value !== 'object') throwDocumentError(path, 'expected a JSON value');
    if (!Array.isArray(value) && ![Object.prototype, null].includes(Object.getPrototypeOf(value))) {
      throwDocumentError(path, 'expected a JSON object');
    }
    const entries = Object.entries(value);
    if (entries.length > collection) throwDocumentError(path, 'too many entries');
    for (const [key, child] of entries) {
      if (UNSAFE_KEYS.has(key)) throwDocumentError(path, 'unsafe object key');
      if (key.length > MAX_TEXT) throwDocumentError(path, 'field name is too long');
      walk(child, `${path}.${key}`, depth + 1);
    }
  };
  walk(root, '$', 0);
}
