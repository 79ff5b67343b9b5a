/*
 * Builds the flood panel from its markup, passes user input on as commands and writes models back
 * into the elements. Elements are found by their data-role or data-action, and those names tie
 * together the markup, the click table and the control keys of the model. Text that depends on the
 * pack alone is filled in once at creation; the rest changes through show(), which keeps no model
 * of its own and compares with the elements themselves.
 */
import type { FloodEventPack } from '../../../../contract/floodEvent.ts';
import { element } from '../../../lib/element.ts';
import { openLink } from '../../../lib/openLink.ts';
import markup from './eventPanel.html?raw';
import type { PanelModel } from './panelModel.ts';
import './eventPanel.css';

export interface PanelCommands {
  close(): void;
  play(): void;
  playScene(): void;
  toggleCinematic(): void;
  /**
   * Takes -1 for the previous beat and 1 for the next.
   */
  step(direction: number): void;
  replayStory(): void;
  openSource(): void;
  focusCorridor(): void;
  /**
   * Sent repeatedly while the slider is dragged; commitProgress follows when the user lets go.
   */
  previewProgress(fraction: number): void;
  commitProgress(fraction: number): void;
  setSplit(split: number): void;
}

export interface EventPanel {
  show(model: PanelModel): void;
  destroy(): void;
}

/** The flood's own panel. It takes the right rail over for as long as it exists. */
export function createEventPanel(pack: FloodEventPack, commands: PanelCommands): EventPanel {
  const panel = element('aside', {
    id: 'bhote-koshi-event-panel',
    class: 'panel',
    'aria-label': 'Bhote Koshi flood reconstruction controls',
  });
  panel.innerHTML = markup;
  // If two elements share a name, the later one in the markup wins. An element with both
  // attributes is known by its role.
  const parts = new Map(
    [...panel.querySelectorAll<HTMLElement>('[data-role], [data-action]')].map((node) => [
      node.dataset.role ?? node.dataset.action,
      node,
    ]),
  );
  // The cast hides two things: a name absent from the markup gives undefined, which fails on first
  // use, and many parts are not inputs, so value properties make sense for the sliders only.
  const part = (name: string) => parts.get(name) as HTMLInputElement;

  // Several commands are taken off their object here and called bare, so they must not rely on
  // this.
  const clicks = {
    close: commands.close,
    play: commands.play,
    'play-scene': commands.playScene,
    cinematic: commands.toggleCinematic,
    'previous-beat': () => commands.step(-1),
    'next-beat': () => commands.step(1),
    'story-replay': commands.replayStory,
    'open-source': commands.openSource,
    corridor: commands.focusCorridor,
  };
  for (const [name, command] of Object.entries(clicks)) part(name).addEventListener('click', () => command());
  part('split').addEventListener('input', () => commands.setSplit(part('split').valueAsNumber / 100));
  // The slider counts in thousandths, matching the model: a position of 457 becomes 0.457.
  part('progress').addEventListener('input', () => commands.previewProgress(part('progress').valueAsNumber / 1000));
  part('progress').addEventListener('change', () => commands.commitProgress(part('progress').valueAsNumber / 1000));
  describePack(pack, part);

  // The rail may be absent, in which case the panel goes into the body and no class is set.
  const rail = document.getElementById('right-context-rail');
  rail?.classList.add('bhote-event-active');
  (rail ?? document.body).append(panel);

  return {
    show({ isScene, controls }) {
      panel.classList.toggle('bhote-event-scene-beat', isScene);
      for (const [name, properties] of Object.entries(controls)) {
        const node = part(name);
        for (const [key, value] of Object.entries(properties))
          if (Reflect.get(node, key) !== value) Reflect.set(node, key, value);
      }
    },
    destroy() {
      panel.remove();
      rail?.classList.remove('bhote-event-active');
    },
  };
}

function describePack(
  { imagery, fieldReports, geolocationMap }: FloodEventPack,
  part: (name: string) => HTMLInputElement,
): void {
  // Applied only in this direction: without a placeholder the wording of the markup stands.
  if (imagery.placeholder) {
    part('imagery-status').textContent = 'PLACEHOLDER IMAGERY';
    part('imagery-status').classList.remove('observed');
    part('imagery-head').textContent = 'NO SATELLITE IMAGES';
  }
  part('before-date').textContent = imagery.before.label;
  part('after-date').textContent = imagery.after.label;
  part('report-count').textContent = `FIELD REPORTS · ${fieldReports.length}`;
  for (const { label, status, url } of fieldReports) {
    const button = element(
      'button',
      { class: 'bhote-event-report', type: 'button' },
      label,
      element('small', {}, status),
    );
    part('reports').append(linkTo(url, button));
  }
  // The loop above added nothing in this case, so no buttons are overwritten.
  if (fieldReports.length === 0) part('reports').textContent = 'This pack links no reports.';
  // A map without a credit gets the same text as no map at all.
  part('geolocation-credit').textContent = `GEOLOCATIONS · ${geolocationMap?.credit?.toUpperCase() ?? 'NO MAP LINKED'}`;
  linkTo(geolocationMap?.sourceUrl, part('geolocation-map'));
}

function linkTo(url: string | undefined, button: HTMLButtonElement | HTMLInputElement): HTMLElement {
  // Without an address the button stays visible but cannot be pressed.
  button.disabled = !url;
  if (url) button.addEventListener('click', () => openLink(url));
  return button;
}
