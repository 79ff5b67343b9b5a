/*
 * Takes one Facebook video from its bare element to a working player and finally out of the page.
 * The constructor builds the element and asks for the SDK, then the SDK turns the element into a
 * player and announces it through an event. The watcher, the wish to play and the last error are
 * kept as state, so a watcher or a play request may arrive before the player does.
 */
import { messageOf } from '../../../../contract/messageOf.ts';
import { attempt } from '../../../lib/attempt.ts';
import { element } from '../../../lib/element.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { EmbedSource } from './embedSource.ts';
import {
  type FacebookListener,
  type FacebookPlayer,
  type FacebookSdk,
  MEDIA_PROVIDER_TIMEOUT_MS,
} from './playerScripts.ts';

const NEVER_READY = 'Facebook embed unavailable. The post may be private, removed, region-restricted, or blocked.';

export interface FacebookWatcher {
  onReady(): void;
  onError(text: string): void;
  onPlaybackBlocked(): void;
}

/** The SDK tells embeds apart by their ids, across the whole page. */
let embedCount = 0;

/** One embedded video. It can be made out of sight, and be given to a card later. */
export class FacebookSession {
  readonly host = element('div');
  readonly #lifetime = new Lifetime();
  readonly #id = `bhote-koshi-facebook-${++embedCount}`;
  #player: FacebookPlayer | null = null;
  #error: string | null = null;
  #shouldPlay = false;
  #watcher: FacebookWatcher | null = null;

  constructor({ url }: EmbedSource, loadSdk: () => Promise<FacebookSdk>) {
    this.host.append(
      element('div', {
        id: this.#id,
        class: 'fb-video',
        'data-href': url,
        'data-width': '500',
        'data-show-text': 'false',
        'data-allowfullscreen': 'true',
        'data-autoplay': 'false',
      }),
    );
    // A session disposed during the load must not start a parse, which would set a timer and a
    // subscription after the cleanup has run.
    loadSdk()
      .then((sdk) => this.#lifetime.destroyed || this.#parse(sdk))
      .catch((error) => this.#fail(messageOf(error)));
  }

  /** The watcher hears at once what has already happened. */
  watch(watcher: FacebookWatcher): void {
    this.#watcher = watcher;
    // The player is asked about first because a late ready event can still follow a timeout, and
    // the old error text stays set.
    if (this.#player) watcher.onReady();
    else if (this.#error !== null) watcher.onError(this.#error);
  }

  /** False while there is no player; the wish is kept for it. */
  setPlaying(shouldPlay: boolean): boolean {
    this.#shouldPlay = shouldPlay;
    const player = this.#player;
    // Reads the wish again when the refusal arrives: a play() that is rejected after a pause is
    // not reported.
    const blocked = () => this.#shouldPlay && this.#watcher?.onPlaybackBlocked();
    if (!player) return false;
    try {
      if (shouldPlay) {
        player.mute();
        Promise.resolve(player.play()).catch(blocked);
      } else player.pause();
      return true;
    } catch {
      blocked();
      return false;
    }
  }

  dispose(): void {
    // Must come first: it needs the player in order to pause it, and it clears the wish so that a
    // late refusal stays silent.
    this.setPlaying(false);
    this.#lifetime.destroy();
    this.#player = this.#watcher = null;
    this.host.remove();
  }

  #parse(sdk: FacebookSdk): void {
    // This wait begins after the SDK has loaded.
    const timer = this.#lifetime.timeout(() => this.#fail(NEVER_READY), MEDIA_PROVIDER_TIMEOUT_MS);
    // The event is shared by the embeds of the page, so other ids are ignored; a message without
    // an id counts as this one's.
    const onReady: FacebookListener = ({ type, id = this.#id, instance }) => {
      if (type !== 'video' || id !== this.#id || this.#lifetime.destroyed) return;
      this.#lifetime.cancelTimeout(timer);
      this.#player = instance;
      this.#watcher?.onReady();
      // Carries out a wish made before the player existed.
      this.setPlaying(this.#shouldPlay);
    };
    sdk.Event.subscribe('xfbml.ready', onReady);
    this.#lifetime.add(() => attempt(() => sdk.Event.unsubscribe('xfbml.ready', onReady)));
    sdk.XFBML.parse(this.host);
  }

  #fail(text: string): void {
    this.#error = text;
    this.#watcher?.onError(text);
  }
}
