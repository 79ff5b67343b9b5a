import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { parseEnv } from 'node:util';
import { PROVIDER_KEY_NAMES, type ProviderKeyName } from '../contract/keySetupCore.ts';
import { PAGE_ADDRESSES, type PageAddressName } from '../contract/pageAddresses.ts';
import { readEnvText } from './files/readEnvText.ts';
import { OUTSIDE_ADDRESSES, type OutsideServiceName } from './outsideAddresses.ts';

/** What the owner of this server decides, read once from the environment and the `.env` file. */
export interface Settings {
  /** `PORT` */
  readonly port: number;
  /** `ZLM_HOST`: the address to listen on. Beyond this machine, everyone there can spend the keys. */
  readonly host: string;
  /** `ZLM_CONTACT`: an address or link that outside services can write to; part of our User-Agent. */
  readonly contact: string;
  /** `ZLM_ALLOWED_HOSTS`: names beyond localhost and `ZLM_HOST` under which browsers may reach this server. */
  readonly allowedHosts: readonly string[];
  /** `ZLM_EMBED_ORIGINS`: foreign origins that may drive an embedded page. */
  readonly embedOrigins: readonly string[];
  readonly keys: Partial<Readonly<Record<ProviderKeyName, string>>>;
  /** Keys from the process environment, which this server must not change. */
  readonly externalKeys: ReadonlySet<ProviderKeyName>;
  /** Base address of every outside service, without a slash at the end; empty when switched off. */
  readonly addresses: Readonly<Record<OutsideServiceName, string>>;
  /** Addresses that the page calls by itself, where a setting replaces them. */
  readonly pageAddresses: Partial<Readonly<Record<PageAddressName, string>>>;
  readonly envFile: string;
  /** `ZLM_CACHE_FOLDER`; beside the `.env` file by default. */
  readonly cacheFolder: string;
  /** Any further setting, for the one feed that it concerns. */
  option(name: string): string | undefined;
}

/** The User-Agent for outside services. `owner` says who runs this server. */
export const userAgentOf = (owner: string) => `Zelmora/0.1 (${owner})`;

export function readSettings(env: Readonly<Record<string, string | undefined>>, envFile: string): Settings {
  const saved = readEnvFile(envFile);
  const option = (name: string) => env[name]?.trim() ?? saved[name]?.trim();
  const host = option('ZLM_HOST') || '127.0.0.1';
  return {
    port: portNumber(option('PORT') || '5180'),
    host,
    contact: option('ZLM_CONTACT') ?? '',
    allowedHosts: [...list(option('ZLM_ALLOWED_HOSTS')), ...ownNames(host)].map((name) => name.toLowerCase()),
    embedOrigins: list(option('ZLM_EMBED_ORIGINS')),
    ...readKeys(env, saved),
    addresses: Object.fromEntries(
      Object.entries(OUTSIDE_ADDRESSES).map(([name, { setting, url }]) => [
        name,
        address(setting, option(setting) ?? url),
      ]),
    ) as Record<OutsideServiceName, string>,
    pageAddresses: Object.fromEntries(
      Object.entries(PAGE_ADDRESSES)
        .map(([name, { setting }]) => [name, address(setting, option(setting) ?? '')])
        .filter(([, url]) => url),
    ),
    envFile,
    cacheFolder: resolve(dirname(envFile), option('ZLM_CACHE_FOLDER') || '.zlm-cache'),
    option,
  };
}

/** The same settings with the keys as they now stand in the `.env` file. */
export function withSavedKeys(settings: Settings): Settings {
  const external = Object.fromEntries([...settings.externalKeys].map((name) => [name, settings.keys[name]]));
  return { ...settings, ...readKeys(external, readEnvFile(settings.envFile)) };
}

function readKeys(
  env: Readonly<Record<string, string | undefined>>,
  saved: Readonly<Record<string, string | undefined>>,
): Pick<Settings, 'keys' | 'externalKeys'> {
  const keys: Partial<Record<ProviderKeyName, string>> = {};
  const externalKeys = new Set<ProviderKeyName>();
  for (const name of PROVIDER_KEY_NAMES) {
    const value = env[name]?.trim();
    if (value) externalKeys.add(name);
    keys[name] = value || saved[name]?.trim() || undefined;
  }
  return { keys, externalKeys };
}

function readEnvFile(path: string): Readonly<Record<string, string | undefined>> {
  try {
    const bytes = readFileSync(path);
    return parseEnv(readEnvText(bytes) ?? bytes.toString('latin1'));
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw new Error(`${path} can't be read.`, { cause });
  }
}

/** The listening address as a host name in a URL; none for "all interfaces". */
function ownNames(host: string): string[] {
  if (host === '0.0.0.0' || host === '::') return [];
  return [host.includes(':') ? `[${host}]` : host];
}

function portNumber(text: string): number {
  const port = Number(text);
  if (Number.isInteger(port) && port >= 0 && port <= 65_535) return port;
  throw new Error(`PORT must be a number from 0 to 65535, not "${text}".`);
}

function address(setting: string, text: string): string {
  if (text && !(/^(http|ws)s?:\/\//.test(text) && URL.canParse(text))) {
    // Before the "@" there may be a password.
    throw new Error(`${setting} must be an http address, not "${text.replace(/.*@/, '…@')}".`);
  }
  return text.replace(/\/+$/, '');
}

function list(text = ''): string[] {
  return text
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);
}
