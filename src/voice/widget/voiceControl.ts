import type { VoiceTier } from '../../../contract/voice.ts';
import { element } from '../../lib/element.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import { isActiveStatus, type VoiceStatus } from '../session/sessionEvents.ts';
import markup from './voiceControl.html?raw';

export type Speaker = 'idle' | 'user' | 'ai';

/** What the controller shows. */
export interface VoiceDisplay {
  /** Of the level meter. */
  readonly bars: readonly HTMLElement[];
  showStatus(status: VoiceStatus, detail?: string): void;
  showSpeaker(speaker: Speaker): void;
  showInput(input: { microphone: 'active' | 'muted' | null; isKeyHeld: boolean }): void;
  showTier(tier: VoiceTier, title: string): void;
  showCost(cost: { text: string; level: string; title: string }): void;
}

const BAR_COUNT = 15;
const ERROR_HINT = 'Check microphone permission and network access, then try again.';
const CREDIT_HINT = 'Check the credit and the rate limit of your OpenAI account, then try again in a minute.';
const ENDED_HINT = 'Press the microphone to begin a new call.';
const KEY_HINT = 'Paste an OpenAI key under POWER UP or into .env, then try again. The globe works without it.';
const SIGN_IN_HINT = 'Under POWER UP, USE API KEY goes back to your key, and USE CHATGPT OAUTH signs in anew.';

/** Builds the widget in the middle of the dock. */
export function createVoiceControl() {
  const template = document.createElement('template');
  template.innerHTML = markup;
  const root = document.adoptNode(template.content.firstElementChild as HTMLElement);
  const find = (selector: string) => root.querySelector<HTMLElement>(selector)!;
  const write = (selector: string, textContent: string) => assignChanged(find(selector), { textContent });
  const button = find('#zlm-voice-button');
  const tierButton = find('#zlm-voice-tier');
  const bars = Array.from({ length: BAR_COUNT }, (_, index) => element('span', { style: `--bar: ${index}` }));
  find('.zlm-voice-visualizer').append(...bars);
  find('.zlm-voice-error-dismiss').addEventListener('click', () => root.classList.add('error-dismissed'));

  const dock = document.getElementById('command-dock') ?? document.body;
  dock.insertBefore(root, dock.querySelector(':scope > #control-panel'));

  function setData(name: string, value: string | null): void {
    if (value) assignChanged(root.dataset, { [name]: value });
    else delete root.dataset[name];
  }

  const display: VoiceDisplay = {
    bars,
    showStatus(status, detail) {
      const isError = status === 'error';
      const line = isError ? 'VOICE UNAVAILABLE' : detail || (status === 'idle' ? 'VOICE STANDBY' : 'VOICE ACTIVE');
      setData('status', status);
      if (isError) root.classList.remove('error-dismissed');
      button.setAttribute('aria-pressed', String(isActiveStatus(status)));
      write('.zlm-mic-label', 'MIC');
      write('#zlm-voice-status', status === 'idle' ? 'OFF' : status.toUpperCase());
      assignChanged(find('#zlm-voice-detail'), { textContent: line, title: line });
      write('#zlm-voice-error-detail', isError ? detail || 'Voice session could not be started.' : '');
      if (isError) write('.zlm-voice-error-hint', hintFor(detail));
    },
    showSpeaker: (speaker) => setData('speaker', speaker),
    showInput({ microphone, isKeyHeld }) {
      setData('microphone', microphone);
      setData('pushToTalk', isKeyHeld ? 'held' : null);
      write(
        '.zlm-voice-help-detail',
        isKeyHeld ? 'Release Space to send' : 'Hold Space to speak · tap Space to activate focused controls',
      );
    },
    showTier(tier, title) {
      assignChanged(tierButton, { textContent: tier === 'mini' ? 'MINI' : 'STD', title });
      tierButton.setAttribute('aria-pressed', String(tier === 'mini'));
    },
    showCost({ text, level, title }) {
      const value = find('#zlm-voice-cost-value');
      assignChanged(value, { textContent: text, title });
      assignChanged(value.dataset, { level });
    },
  };
  return { ...display, root, button, tierButton };
}

/** Microphone and network are not to blame where our server or OpenAI itself says why. */
function hintFor(detail = ''): string {
  if (detail.includes('OPENAI_API_KEY')) return KEY_HINT;
  if (/ChatGPT|Codex/.test(detail)) return SIGN_IN_HINT;
  if (/credit|HTTP 429/.test(detail)) return CREDIT_HINT;
  return detail.startsWith('Realtime API') ? ENDED_HINT : ERROR_HINT;
}
