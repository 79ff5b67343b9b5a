import { Lifetime } from '../../lib/lifetime.ts';
import { createStyleParameterRows } from '../controls/parameterRows.ts';
import { POST_STYLES } from '../postStyles.ts';
import type { VisualEffects } from '../visualEffects.ts';
import type { ShareChannel } from './shareChannel.ts';

export interface PanelOperations {
  setPanelCollapsed(panelId: string, collapsed: boolean, options?: { explicit?: boolean }): void;
  scheduleAdaptivePanelLayout(options?: { settle?: boolean }): void;
}

const PANEL_ID = 'param-slider-panel';

/** The sliders of the style on the screen, inside the DISPLAY panel. */
export class ParameterPanel {
  readonly #panel = document.getElementById(PANEL_ID);
  readonly #rows = document.getElementById('param-sliders');
  readonly #lifetime = new Lifetime();
  readonly #effects: VisualEffects;
  readonly #share: ShareChannel;
  readonly #panels: PanelOperations;

  constructor(effects: VisualEffects, share: ShareChannel, panels: PanelOperations) {
    this.#effects = effects;
    this.#share = share;
    this.#panels = panels;
  }

  get isActive(): boolean {
    return this.#panel?.classList.contains('active') === true;
  }

  /** A style without a stage has no panel. */
  show(style: string): void {
    const stage = this.#effects.stages.get(style);
    this.#panel?.classList.toggle('active', stage !== undefined);
    const rows = createStyleParameterRows({
      uniforms: stage ? POST_STYLES[style]!.uniforms : {},
      readValue: (name) => stage!.uniforms[name]!,
      writeValue: (name, value) => {
        this.#share.claim();
        this.#effects.writeStyleParams(style, { [name]: value }, 'style-param-slider');
        this.#share.publish();
      },
    });
    this.#rows?.replaceChildren(...rows);
  }

  /** Opens the DISPLAY panel and scrolls it to the sliders. */
  reveal(): void {
    const panel = this.#panel;
    if (!panel || !this.isActive) return;
    this.#panels.setPanelCollapsed('pp-toggles', false, { explicit: true });
    this.#expandThen(() => {
      const list = panel.parentElement?.closest('.panel-body');
      if (list) list.scrollTop += panel.getBoundingClientRect().top - list.getBoundingClientRect().top - 8;
    });
  }

  /** The same where the cockpit holds the sliders. */
  revealInPlace(): void {
    this.#expandThen(() => this.#panel?.scrollIntoView({ block: 'nearest' }));
  }

  destroy(): void {
    this.#lifetime.destroy();
    this.#rows?.replaceChildren();
  }

  /** The panels have found their sizes two frames later. */
  #expandThen(scroll: () => void): void {
    this.#panels.setPanelCollapsed(PANEL_ID, false);
    this.#lifetime.frame(() => this.#lifetime.frame(scroll));
  }
}
