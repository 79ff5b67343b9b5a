import { expect, test, vi } from 'vitest';
import { createProductState, type StateMessage } from './productState.ts';

type Message = StateMessage<{ count: number }, unknown>;

test('everyone hears each revision once and in order, whoever publishes meanwhile', () => {
  let count = 0;
  const store = createProductState(() => ({ count }));
  const heard: string[] = [];
  const note =
    (name: string) =>
    ({ state, revision, initial }: Message) =>
      heard.push(`${name}${revision}:${state.count}${initial ? ' initial' : ''}`);

  store.subscribe((message) => {
    note('a')(message);
    if (message.revision !== 1) return;
    count = 2;
    store.publish();
    store.subscribe(note('late'), { emitCurrent: false });
  });
  const leave = store.subscribe(note('b'));
  store.subscribe(({ revision }) => revision === 1 && leave(), { emitCurrent: false });
  store.subscribe(note('c'), { emitCurrent: false });
  count = 1;
  expect(store.publish()).toBe(true);

  expect(heard).toEqual(['a0:0 initial', 'b0:0 initial', 'a1:1', 'b1:1', 'c1:1', 'a2:2', 'c2:2']);
  store.publish();
  expect(heard.slice(-3)).toEqual(['a3:2', 'c3:2', 'late3:2']);
});

test('a failing listener stops nobody', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const store = createProductState(() => ({}));
  const listener = vi.fn();
  store.subscribe(() => {
    throw new Error('no');
  });
  store.subscribe(listener, { emitCurrent: false });
  store.publish({ type: 'changed' });
  expect(listener).toHaveBeenCalledWith({ state: {}, change: { type: 'changed' }, revision: 1, initial: false });
  expect(log).toHaveBeenCalledWith('Product state listener failed', expect.any(Error));
  log.mockRestore();
});

test('hands out frozen copies of plain data, and nothing else', () => {
  const shared = { list: [1, { deep: true }] };
  let state: unknown = { first: shared, second: shared, missing: undefined, odd: Number.NaN };
  const store = createProductState(() => state);
  const listener = vi.fn();
  store.subscribe(listener, { emitCurrent: false });

  const snapshot = store.getSnapshot() as { first: typeof shared };
  expect(snapshot).toEqual(state);
  expect(snapshot.first).not.toBe(shared);
  expect(Object.isFrozen(snapshot.first.list[1])).toBe(true);

  expect(() => store.publish(() => {})).toThrow('Product state must contain plain data');
  state = new Date();
  expect(() => store.publish()).toThrow('Product state must contain plain records');
  const circle: Record<string, unknown> = {};
  circle.self = { circle };
  state = circle;
  expect(() => store.publish()).toThrow('Circular product state');
  expect(listener).not.toHaveBeenCalled();
});

test('is silent after its end, but remembers the last state', () => {
  let count = 1;
  const store = createProductState(() => ({ count }));
  const listener = vi.fn();
  store.subscribe(listener, { emitCurrent: false });
  store.getSnapshot();
  store.destroy();
  count = 2;
  store.subscribe(listener);
  expect(store.publish()).toBe(false);
  expect(store.getSnapshot()).toEqual({ count: 1 });
  expect(listener).not.toHaveBeenCalled();
});
