import type { CallOptions } from '../../app/serverClient/requestServices.ts';

/** Answers the parsed pack of a name such as `countries`. */
export type LoadPack = (name: string) => Promise<unknown>;

export async function loadPackJson(address: string, { signal }: CallOptions = {}): Promise<unknown> {
  const response = await fetch(address, { signal });
  if (!response.ok) throw new Error(`HTTP ${response.status} for ${address}`);
  return response.json();
}
