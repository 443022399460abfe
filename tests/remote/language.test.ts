import { expect, it } from 'vitest';
import { openPhone } from '../harness/phone.ts';
import { pairingCode, startForPhones } from './steps.ts';

it('speaks English to a phone that does, though the computer speaks Chinese', async () => {
  const { app, port } = await startForPhones({ 'data/Library/note.md': 'words' });
  const code = await pairingCode(app, 'operate');
  const phone = await openPhone(port, { locale: 'en-GB' });
  await phone.getByRole('textbox').fill(code === '000000' ? '000001' : '000000');
  await phone.getByRole('button', { name: 'Pair' }).tap();
  await phone.getByText('Wrong code (you can try 2 more times)').waitFor();
  await phone.getByRole('textbox').fill(code);
  await phone.getByRole('button', { name: 'Pair' }).tap();
  const composer = phone.locator('.composer');
  await composer.waitFor();
  expect(await composer.innerText()).not.toMatch(/[\u3400-\u9fff]/);
  expect(await phone.getByRole('alert').allInnerTexts()).toEqual([]);

  const ask = () => window.kq.ai.complete({ prompt: 'hello' }).catch(({ code }) => code);
  expect(await phone.evaluate(ask)).toBe('no-model');
  await phone.evaluate(() => void window.kq.fs.writeText('note.md/inside.md', 'more words'));
  await phone.getByText(/^Not saved/).waitFor();
});
