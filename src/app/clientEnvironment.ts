import { PAGE_ADDRESSES, type PageAddressName, type PageEnvironment } from '../../contract/pageAddresses.ts';

const NOTHING_SET: PageEnvironment = { keys: {}, addresses: {}, embedOrigins: [] };

let environment: PageEnvironment | undefined;

/** What the server set for this page, read once. Without a server's block everything stands at its default. */
export function clientEnvironment(): PageEnvironment {
  environment ??= readClientEnvironment();
  return environment;
}

/** The address of an outside service, without a slash at its end. */
export function outsideAddress(name: PageAddressName): string {
  return clientEnvironment().addresses[name] ?? PAGE_ADDRESSES[name].url;
}

function readClientEnvironment(page: Document | undefined = globalThis.document): PageEnvironment {
  const text = page?.getElementById('zlm-env')?.textContent;
  if (!text?.trim()) return NOTHING_SET;
  try {
    return { ...NOTHING_SET, ...(JSON.parse(text) as Partial<PageEnvironment>) };
  } catch (error) {
    console.error('[Init] The page settings in #zlm-env are not readable:', error);
    return NOTHING_SET;
  }
}
