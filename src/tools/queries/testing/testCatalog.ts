import { createToolServices, type ToolServices } from '../../runtime/services/toolServices.ts';
import { composeCatalog } from '../../runtime/toolCatalog.ts';
import { coreTools } from '../coreTools.ts';

const APP_URL = 'https://globe.example/';
export const PANEL_KEY = 'a-panel-key';

type Answer = object | ((url: URL, init?: RequestInit) => object | Promise<object>);

/** The real tools and clients over a server that answers these paths, with JSON or a response, and all else with 502. */
export function createTestCatalog(
  answers: Record<string, Answer> = {},
  overrides: Partial<Record<keyof ToolServices, unknown>> = {},
) {
  const asked: URL[] = [];
  const fetchImpl: typeof fetch = async (address, init) => {
    const url = new URL(String(address), APP_URL);
    asked.push(url);
    const answer = answers[url.pathname] ?? new Response(null, { status: 502 });
    const body = typeof answer === 'function' ? await answer(url, init) : answer;
    return body instanceof Response ? body : Response.json(body);
  };
  const services = { ...createToolServices({ fetchImpl, appUrl: APP_URL, panelKey: PANEL_KEY }), ...overrides };
  const { call, list } = composeCatalog({ tools: coreTools, services });
  return { call, list, asked };
}
