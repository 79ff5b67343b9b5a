import { TaskProcessor } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { mendWorkerLoading } from './workerLoading.ts';

test('a task is done although the file of its worker failed to load at first', async () => {
  const echo = 'onmessage = ({ data }) => postMessage({ id: data.id, result: data.parameters.length })';
  const files = ['http://127.0.0.1:1/gone.js', echo].map((text, i) =>
    URL.createObjectURL(new Blob([i === 0 ? `import '${text}';` : text], { type: 'text/javascript' })),
  );
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor(url: string, options: WorkerOptions) {
        super(url.includes('echo') ? files.shift()! : url, options);
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  mendWorkerLoading();
  const processor = new TaskProcessor('echo');
  const bytes = new Uint8Array(3);
  expect(await processor.scheduleTask(bytes, [bytes.buffer])).toBe(3);
  expect(files).toEqual([]);
  processor.destroy();
});
