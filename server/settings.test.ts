import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readSettings, withSavedKeys } from './settings.ts';

test('the environment goes before the file, and only what it holds counts as external', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const envFile = join(folder, '.env');
  await writeFile(
    envFile,
    'PORT=5190\nZLM_OVERPASS_URL=https://own.example/api/\nFIRMS_MAP_KEY=file\nTOMTOM_API_KEY=file',
  );
  const env = {
    PORT: '5200',
    ZLM_GDELT_URL: '',
    ZLM_OPENAI_URL: 'wss://own.example',
    ZLM_HOST: '192.168.1.5',
    TOMTOM_API_KEY: 'outside',
    FIRMS_MAP_KEY: ' ',
  };
  const settings = readSettings(env, envFile);
  expect(settings).toMatchObject({
    port: 5200,
    allowedHosts: ['192.168.1.5'],
    addresses: {
      overpass: 'https://own.example/api',
      gdelt: '',
      openAi: 'wss://own.example',
      adsbLol: 'https://api.adsb.lol',
    },
    keys: { FIRMS_MAP_KEY: 'file', TOMTOM_API_KEY: 'outside' },
    externalKeys: new Set(['TOMTOM_API_KEY']),
  });
  await writeFile(envFile, 'FIRMS_MAP_KEY=new\nTOMTOM_API_KEY=new');
  expect(withSavedKeys(settings).keys).toMatchObject({ FIRMS_MAP_KEY: 'new', TOMTOM_API_KEY: 'outside' });
});

test.each([
  [{ PORT: '70000' }, 'PORT must be'],
  [{ ZLM_OVERPASS_URL: 'overpass.example' }, 'ZLM_OVERPASS_URL must be'],
  [{ ZLM_OVERPASS_URL: 'me:secret@own.example' }, 'not "…@own.example"'],
])('refuses %o', (env, message) => {
  expect(() => readSettings(env, '/nowhere/.env')).toThrow(message);
});
