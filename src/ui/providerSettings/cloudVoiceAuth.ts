import { messageOf } from '../../../contract/messageOf.ts';
import { readVoiceCloudAuth, writeVoiceCloudAuth } from '../../app/keys/voiceCloudAuth.ts';
import { element } from '../../lib/element.ts';
import { type ChatGptSignInOptions, signInToChatGpt } from './chatGptSignIn.ts';

/** A line that shows how the cloud voice signs in, and changes it. */
export function createCloudVoiceAuth(options: ChatGptSignInOptions): HTMLElement {
  const { say, signal } = options;
  const state = element('span');
  const toggle = element('button', { class: 'btn', type: 'button' });
  let isChecking = false;

  toggle.addEventListener('click', () => {
    if (isChecking || signal.aborted) return;
    if (readVoiceCloudAuth() === 'api-key') return chooseOauth();
    writeVoiceCloudAuth('api-key');
    renderCloudVoiceAuth();
    say('Cloud voice will use OPENAI_API_KEY on the next session.');
  });
  renderCloudVoiceAuth();
  return element('div', { class: 'key-setup-voice' }, state, toggle);

  async function chooseOauth(): Promise<void> {
    isChecking = true;
    renderCloudVoiceAuth();
    try {
      const { signedIn, text } = await signInToChatGpt(options);
      if (signal.aborted) return;
      if (signedIn) writeVoiceCloudAuth('oauth');
      say(text);
    } catch (error) {
      say(`OAuth check failed: ${messageOf(error)}`);
    } finally {
      isChecking = false;
      renderCloudVoiceAuth();
    }
  }

  function renderCloudVoiceAuth(): void {
    const usesOauth = readVoiceCloudAuth() === 'oauth';
    state.textContent = usesOauth ? 'VOICE AUTH · CHATGPT OAUTH' : 'VOICE AUTH · API KEY';
    toggle.textContent = usesOauth ? 'USE API KEY' : 'USE CHATGPT OAUTH';
    toggle.title = usesOauth
      ? 'Use OPENAI_API_KEY for the next cloud voice session'
      : 'Use the signed-in local ChatGPT/Codex OAuth session for the next cloud voice session';
    toggle.ariaDisabled = String(isChecking);
  }
}
