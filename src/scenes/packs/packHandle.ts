import type { Entity, Material } from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { DataPackDescriptor, FeatureTarget } from '../document/sceneProject.ts';
import type { SceneAsset } from './assets.ts';

/** By `featureKey`, the id that a pick of that feature returns. */
export type FeatureTargets = Map<string, object>;

export function featureKey({ packId, featureId }: FeatureTarget): string {
  return JSON.stringify([packId, featureId]);
}

/** All that one pack has put on the page. */
export class PackHandle {
  readonly #viewer: GlobeViewer;
  readonly #pack: DataPackDescriptor;
  readonly #targets: FeatureTargets;
  readonly #shown = new Lifetime();
  #card: HTMLElement | null = null;

  constructor(viewer: GlobeViewer, pack: DataPackDescriptor, targets: FeatureTargets) {
    this.#viewer = viewer;
    this.#pack = pack;
    this.#targets = targets;
    this.#shown.add(requestRender);
  }

  feature(target: FeatureTarget, pickId: object): void {
    const key = featureKey(target);
    this.#targets.set(key, pickId);
    this.#shown.add(() => this.#targets.delete(key));
  }

  add(options: Entity.ConstructorOptions): Entity {
    const { entities } = this.#viewer;
    const entity = entities.add(options);
    this.#shown.add(() => entities.remove(entity));
    requestRender();
    return entity;
  }

  /** The engine does not destroy a primitive's material with it. */
  primitive<Primitive extends object>(primitive: Primitive, material?: Material): Primitive {
    const { primitives } = this.#viewer.scene;
    if (material) this.#shown.add(() => material.isDestroyed() || material.destroy());
    primitives.add(primitive);
    this.#shown.add(() => primitives.remove(primitive));
    requestRender();
    return primitive;
  }

  card(): HTMLElement {
    if (this.#card) return this.#card;
    const { container } = this.#viewer;
    const stack =
      container.querySelector('[data-director-packs]') ??
      container.appendChild(element('div', { 'data-director-packs': true }));
    const card = stack.appendChild(createPackCard(this.#pack));
    this.#shown.add(() => {
      for (const player of card.querySelectorAll<HTMLMediaElement>('video, audio')) {
        player.pause();
        player.removeAttribute('src');
        player.load(); // only this releases the file
      }
      card.remove();
      if (!stack.firstChild) stack.remove();
    });
    this.#card = card;
    return card;
  }

  url({ bytes, mimeType }: SceneAsset): string {
    const url = URL.createObjectURL(new Blob([bytes], { type: mimeType }));
    this.#shown.add(() => URL.revokeObjectURL(url));
    return url;
  }

  dispose(): void {
    this.#shown.destroy();
  }
}

export function sourceLink(url: string): HTMLAnchorElement {
  return element('a', { href: url, target: '_blank', rel: 'noopener noreferrer' }, 'Source');
}

function createPackCard({ id, attribution: { text, license, url } }: DataPackDescriptor): HTMLElement {
  return element(
    'div',
    { 'data-director-pack': id },
    element('p', {}, `${id} · ${text} · ${license}`),
    ...(url ? [sourceLink(url)] : []),
  );
}

function requestRender(): void {
  governorRequestRender('scene data pack');
}
