// Stands in for OpenAI's Codex CLI on a machine that is signed in to ChatGPT.
import { createInterface } from 'node:readline';

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method } = JSON.parse(line);
  const result = method === 'getAuthStatus' ? { authMethod: 'chatgpt', authToken: 'simulated' } : {};
  if (id !== undefined) console.log(JSON.stringify({ id, result }));
}
