import { messageOf } from '../../../contract/messageOf.ts';
import type { NavigationTicket } from '../../app/navigation.ts';
import { createProductState, type StateListener } from '../../data/links/productState.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';
import type { SearchAnswer, SearchDestination } from '../../places/flights/searchAndFlyTo.ts';

export interface LocationSearchState {
  readonly status: 'idle' | 'searching' | 'found' | 'missing' | 'failed' | 'cancelled' | 'disposed';
  readonly searching: boolean;
  readonly query: string;
  /** The navigation that the newest run was granted. */
  readonly generation: number | null;
  readonly requestId: number;
  readonly destination: SearchDestination | null;
  readonly error: { readonly message: string } | null;
}

/** A run publishes "started", then at most one outcome, then "settled". */
export interface LocationSearchChange {
  readonly type: 'started' | 'found' | 'missing' | 'failed' | 'settled';
  readonly generation: number;
  readonly requestId: number;
  readonly query: string;
}

export type LocationSearchListener = StateListener<LocationSearchState, LocationSearchChange>;

export interface LocationSearchOptions {
  input?: Pick<HTMLInputElement, 'classList' | 'blur'> | null;
  /** Asks for the camera; null refuses. */
  reserve(): NavigationTicket | null;
  search(text: string, options: { signal: AbortSignal; beforeFly(): boolean }): Promise<SearchAnswer>;
  onResult?(destination: SearchDestination, text: string): void;
  onError?(error: unknown): void;
}

/** Runs the location bar's searches. A newer search or any other navigation silently replaces the running one. */
export class LocationSearch {
  readonly #options: LocationSearchOptions;
  readonly #channel = createProductState<LocationSearchState, LocationSearchChange>(() => this.#state);
  #state: LocationSearchState = {
    status: 'idle',
    searching: false,
    query: '',
    generation: null,
    requestId: 0,
    destination: null,
    error: null,
  };
  readonly #request = new NewestRequest();

  constructor(options: LocationSearchOptions) {
    this.#options = options;
  }

  getState(): LocationSearchState {
    return this.#channel.getSnapshot();
  }

  subscribe(listener: LocationSearchListener, options?: { emitCurrent?: boolean }): () => void {
    return this.#channel.subscribe(listener, options);
  }

  /** Never rejects: a failure becomes the state. */
  async run(text: string): Promise<void> {
    const { input, reserve, search, onResult, onError } = this.#options;
    const query = text.trim();
    if (!query || this.#state.status === 'disposed') return;
    const ticket = reserve();
    if (!ticket) {
      input?.classList.remove('searching');
      input?.blur();
      return;
    }
    const { signal, finish } = this.#request.start();
    const run = { generation: ticket.generation, query, requestId: this.#state.requestId + 1 };
    // Asked again after every hook, since a hook may start a navigation of its own.
    const isLive = () => !signal.aborted && ticket.isCurrent();
    const end = (type: 'found' | 'missing' | 'failed', details?: Partial<LocationSearchState>) => {
      if (!isLive()) return;
      this.#state = { ...this.#state, ...details, status: type };
      this.#channel.publish({ type, ...run });
    };

    this.#state = { ...run, status: 'searching', searching: true, destination: null, error: null };
    try {
      input?.classList.add('searching');
      this.#channel.publish({ type: 'started', ...run });
      if (!isLive()) return;
      const answer = await search(query, { signal, beforeFly: () => isLive() && ticket.claim() });
      if (!answer) return end('missing');
      if (!isLive() || 'cancelled' in answer) return;
      onResult?.(answer, query);
      end('found', { destination: answer });
    } catch (error) {
      if (isLive()) onError?.(error);
      end('failed', { error: { message: messageOf(error) } });
    } finally {
      if (!signal.aborted) {
        const { status } = this.#state;
        this.#state = { ...this.#state, searching: false, status: status === 'searching' ? 'cancelled' : status };
        finish();
      }
      this.#channel.publish({ type: 'settled', ...run });
    }
  }

  destroy(): void {
    this.#request.cancel();
    this.#state = { ...this.#state, status: 'disposed', searching: false };
    this.#channel.getSnapshot(); // the last one that it keeps
    this.#channel.destroy();
  }
}
