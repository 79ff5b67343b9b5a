import type { ProviderKeyStatus } from '../../../contract/keySetupCore.ts';
import { element } from '../../lib/element.ts';

const PROVIDER_TIER_ICONS: Readonly<Record<string, string>> = { metered: '🔴', free: '🟡' };

export interface ProviderKeyRowActions {
  remove(row: ProviderKeyStatus): void;
}

/** One provider in the settings panel: what its key unlocks, whether it is set, and fields to paste it. */
export function buildProviderKeyRow(row: ProviderKeyStatus, { remove }: ProviderKeyRowActions): HTMLElement {
  const isExternal = row.managed === 'external';
  const section = element(
    'section',
    { class: 'key-setup-row', 'data-key-id': row.id, 'data-set': String(row.set), 'data-managed': row.managed },
    element(
      'div',
      { class: 'key-setup-head' },
      element('span', { class: 'key-setup-light', role: 'img', 'aria-label': row.set ? 'Set' : 'Not set' }),
      element('h3', { class: 'key-setup-name' }, row.title),
      buildTier(row.tier),
      ...(row.clientExposed ? [buildTag('browser-side', BROWSER_SIDE_HINT)] : []),
      ...(isExternal ? [buildTag('configured externally', EXTERNAL_HINT)] : []),
      element(
        'a',
        { href: row.getUrl, target: '_blank', rel: 'noopener noreferrer' },
        row.set ? 'MANAGE ↗' : 'GET KEY ↗',
      ),
    ),
    element('p', { class: 'key-setup-unlocks' }, row.unlocks),
  );
  if (!isExternal) section.append(buildFields(row, remove));
  return section;
}

const BROWSER_SIDE_HINT = 'This key runs in the browser by design — restrict it at the provider (see SECURITY.md)';
const EXTERNAL_HINT = 'Supplied by your environment, Keychain, or launcher — change it where it was set';

function buildTier(tier: string): HTMLElement {
  const title = tier === 'metered' ? 'Metered — a billing-enabled account' : 'Free key — register, paste, done';
  return element('span', { class: `key-setup-tier ${tier}`, title }, PROVIDER_TIER_ICONS[tier] ?? '');
}

const buildTag = (text: string, title: string) => element('span', { class: 'key-setup-tag', title }, text);

function buildFields(row: ProviderKeyStatus, remove: ProviderKeyRowActions['remove']): HTMLElement {
  const fields = row.envVars.map((name) =>
    element('input', {
      class: 'field',
      type: 'password',
      autocomplete: 'off',
      spellcheck: 'false',
      'data-key-name': name,
      'aria-label': name,
      placeholder: row.set ? `${name} saved — paste to replace` : `paste ${name}`,
    }),
  );
  const box = element('div', { class: 'key-setup-fields' }, ...fields);
  if (row.managed === 'file') {
    const title = `Remove ${row.title} from this app's saved keys`;
    const button = element('button', { class: 'btn danger', type: 'button', title }, 'REMOVE');
    button.addEventListener('click', () => remove(row));
    box.append(button);
  }
  return box;
}
