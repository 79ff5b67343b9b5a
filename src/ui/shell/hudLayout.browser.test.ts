import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { HUD_VARIANTS } from '../../styles/hud/hudVariants.ts';
import { findCollisions, pageMarkup } from '../page/testing/testPage.ts';
import { PanelChrome } from './panelChrome/panelChrome.ts';

const FURNITURE = '#title-bar, #top-center-actions, #command-dock, #key-setup-chip, .stacks > aside > .panel';

test.each([
  [390, 844],
  [760, 620],
  [760, 900],
  [1120, 700],
  [1320, 760],
  [1440, 900],
  [3840, 2160],
])('every layout keeps clear of the panels at %s × %s', async (width, height) => {
  await page.viewport(width, height);
  document.body.innerHTML = `${pageMarkup}<style>* { transition: none !important }</style>`;
  document.getElementById('loading-screen')!.remove();
  const hud = document.getElementById('intel-hud')!;
  hud.classList.add('active');
  const panels = new PanelChrome({ readHud: () => ({ visible: true, getVariant: () => hud.dataset.variant! }) });
  onTestFinished(async () => {
    panels.destroy();
    await page.viewport(1440, 900);
  });
  panels.initPanelChrome();
  for (const id of ['data-panel', 'pp-toggles']) panels.setPanelCollapsed(id, false, { persist: false });

  const onScreen = (selector: string) =>
    [...document.querySelectorAll(selector)].filter((node) => node.clientHeight > 0 && node.checkVisibility());
  const collisions = () =>
    onScreen('#intel-hud > *').flatMap((block) => {
      block.id = block.classList.item(block.classList.length - 1)!;
      return findCollisions([block, ...onScreen(FURNITURE)]).filter((line) => line.startsWith('hud-'));
    });
  expect(onScreen('.hud-bottom-left, .hud-edge')).toHaveLength(width > 720 ? 3 : 0);
  for (const variant of HUD_VARIANTS) {
    hud.dataset.variant = variant;
    const corner = hud.querySelector(variant === 'tactical' ? '.hud-bottom-left' : '.hud-bottom-right')!;
    corner.append(...hud.querySelectorAll('.hud-readings'));
    await expect.poll(collisions, { message: variant, timeout: 5000 }).toEqual([]);
  }
});
