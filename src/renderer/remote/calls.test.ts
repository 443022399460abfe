import { expect, it } from 'vitest';
import { createCalls } from './calls.ts';

it('asks a computer that has begun anew what harms nobody twice, so that no save waits for ever', () => {
  const calls = createCalls(() => true);
  const sent: string[] = [];
  const line = { readyState: WebSocket.OPEN, send: (text: string) => void sent.push(JSON.parse(text).ch) };
  for (const channel of ['agent:prompt', 'chat:change', 'chat:save', 'fs:remove']) void calls.ask(channel, []);
  const sendAgain = calls.setAside();
  calls.attach(line as unknown as WebSocket, false);
  sendAgain();
  expect(sent).toEqual(['chat:change', 'chat:save']);
});
