import { KEY_NAMES, KeyStore } from './app/keys/keyStore.ts';
import { installKeyHeaderInterceptor } from './app/keys/requestKeyInterceptor.ts';
import { describeStartError } from './app/loadingScreen/startError.ts';
import { queueServerRequests } from './app/serverClient/requestQueue.ts';
import { createStandaloneApplication } from './start/standaloneApplication.ts';
import { createKeyDialog } from './ui/keyDialog/keyDialog.ts';
import { wireFullscreenButton } from './ui/topBar/fullscreenButton.ts';

window.fetch = queueServerRequests(window.fetch.bind(window), location.href);
const keyStore = new KeyStore();
installKeyHeaderInterceptor(keyStore);
wireFullscreenButton();

const application = createStandaloneApplication({
  googleApiKey: keyStore.getKey(KEY_NAMES.GOOGLE_MAPS) || undefined,
  cesiumToken: keyStore.getKey(KEY_NAMES.CESIUM_ION) || undefined,
});

try {
  const components = await application.start();
  const keyDialog = createKeyDialog({ keyStore, mapStacks: components.scene.mapStackController });
  keyDialog.buildKeyConfigModal();
  document.getElementById('zlm-config-btn')?.addEventListener('click', keyDialog.openKeyConfigModal);
  if (window.__zelmora) Object.assign(window.__zelmora, { application, components });
} catch (error) {
  console.error('Zelmora initialization failed:', error);
  const line = document.querySelector<HTMLElement>('#loading-screen .loader-status');
  if (line) {
    line.textContent = `Error: ${describeStartError(error)}`;
    line.style.color = '#ff4444';
  }
  document.getElementById('loading-screen')?.classList.add('failed');
  // Nothing behind the loading screen works now, so no key should reach it either.
  for (const region of document.querySelectorAll<HTMLElement>('body > :not(#loading-screen)')) region.inert = true;
}
