import { expect, test, vi } from 'vitest';
import { type ApplicationState, createApplication, type StageInput } from './application.ts';

/** An application whose stages and cleanups write what they do into `log`. */
function tracedApplication(faults: { construct?: string; cleanUp?: string } = {}) {
  const log: string[] = [];
  const stage = (name: string) => (input: StageInput) => {
    log.push(name);
    for (const step of [1, 2]) {
      input.defer(() => {
        log.push(`-${name}${step}`);
        if (faults.cleanUp === name) throw new Error(`${name}${step} stuck`);
      });
    }
    if (faults.construct === name) throw new Error(`${name} broke`);
    return name;
  };
  const application = createApplication({
    createScene: stage('scene'),
    createControls: stage('controls'),
    createData: stage('data'),
    createTools: stage('tools'),
  });
  const states: string[] = [];
  application.subscribe(({ status, phase }: ApplicationState) => states.push(phase ?? status));
  return { application, log, states };
}

test('starts once, stage by stage, and takes everything down newest first', async () => {
  const { application, log, states } = tracedApplication();
  expect(application.start()).toBe(application.start());
  expect(await application.start()).toEqual({ scene: 'scene', controls: 'controls', data: 'data', tools: 'tools' });
  expect(application.destroy()).toBe(application.destroy());
  await application.destroy();

  expect(states).toEqual(['created', 'scene', 'controls', 'data', 'tools', 'ready', 'destroying', 'destroyed']);
  expect(log.join(' ')).toBe(
    'scene controls data tools -tools2 -tools1 -controls2 -controls1 -data2 -data1 -scene2 -scene1',
  );
  expect(application.getComponents()).toEqual({});
  await expect(application.start()).rejects.toThrow('Application has been destroyed');
});

test('a failed stage leaves nothing behind', async () => {
  const { application, log, states } = tracedApplication({ construct: 'controls' });
  await expect(application.start()).rejects.toThrow('controls broke');
  expect(log.join(' ')).toBe('scene controls -controls2 -controls1 -scene2 -scene1');
  expect(states.at(-1)).toBe('failed');
  expect(application.getComponents()).toEqual({});
});

test('one stuck cleanup stops no other, and is reported', async () => {
  const { application, log, states } = tracedApplication({ cleanUp: 'tools' });
  await application.start();
  await expect(application.destroy()).rejects.toMatchObject({
    message: 'Application cleanup failed',
    errors: [{ message: 'tools2 stuck' }, { message: 'tools1 stuck' }],
  });
  expect(log).toContain('-scene1');
  expect(states.at(-1)).toBe('failed');
});

test('destroy during the start ends it before the next stage', async () => {
  const createScene = vi.fn();
  const application = createApplication({
    createScene,
    createControls: vi.fn(),
    createData: vi.fn(),
    createTools: vi.fn(),
  });
  const states: string[] = [];
  application.subscribe((state) => {
    states.push(state.phase ?? state.status);
    if (state.phase === 'scene') void application.destroy();
  });
  await expect(application.start()).rejects.toMatchObject({ name: 'AbortError' });
  await application.destroy();
  expect(createScene).not.toHaveBeenCalled();
  // The listener is told of "destroying" from inside its own call.
  expect(states).toEqual(['created', 'scene', 'destroying', 'destroyed']);
});

test('cleanups are registered while a stage constructs, and only then', async () => {
  let late: StageInput['defer'] | undefined;
  const application = createApplication({
    createScene: ({ defer }) => {
      late = defer;
    },
    createControls: vi.fn(),
    createData: vi.fn(),
    createTools: vi.fn(),
  });
  await application.start();
  expect(() => late?.(() => {})).toThrow('Register cleanup during component construction');
});
