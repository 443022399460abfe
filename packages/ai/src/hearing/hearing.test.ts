/*
 * Checks both steps that sound goes through on its way out. `carryAudio` readies the model and
 * messages while sound still sits in image blocks, and `openaiAudioPayload` later turns those
 * blocks into audio parts of the request body. The tests feed each step by hand, so neither relies
 * on the other's result.
 */
import type { Api, Model } from '@earendil-works/pi-ai';
import { expect, it } from 'vitest';
import { type Block, userMessage } from '../messages/index.ts';
import { carryAudio, hearsAudio, openaiAudioPayload } from './index.ts';

it('turns audio in image blocks into audio parts', () => {
  const body = (type: string) => ({
    messages: [{ content: 'a' }, { content: [{ type: 'image_url', image_url: { url: `data:${type};base64,QQ==` } }] }],
  });
  // The format comes from the MIME type: `x-` is dropped, case is ignored and `mpeg` becomes
  // `mp3`.
  for (const [type, format] of [
    ['audio/x-wav', 'wav'],
    ['audio/MPEG', 'mp3'],
  ])
    expect(openaiAudioPayload(body(type)).messages[1].content).toEqual([
      { type: 'input_audio', input_audio: { data: 'QQ==', format } },
    ]);
  // `toBe` asks for the same object, since a body without audio must come back uncopied.
  const picture = body('image/png');
  expect(openaiAudioPayload(picture)).toBe(picture);
});

const image = (mimeType: string): Block => ({ type: 'image', data: 'QQ==', mimeType });

it('sends sound to a model that hears without seeing, and keeps pictures from it', () => {
  const model = { api: 'openai-completions', input: ['text', 'audio'] } as unknown as Model<Api>;
  expect(hearsAudio(model)).toBe(true);
  expect(hearsAudio({ ...model, api: 'anthropic-messages' })).toBe(false);
  const question = userMessage('Listen', [image('image/png'), image('audio/wav')] as never);
  const [sent, { messages }] = carryAudio(model, { messages: [question] });
  expect(sent.input).toContain('image');
  expect(messages[0]!.content).toEqual([
    { type: 'text', text: 'Listen' },
    { type: 'text', text: expect.any(String) },
    image('audio/wav'),
  ]);
  // Without sound the model is not said to see, and the picture stays in the message.
  const silent = { messages: [userMessage('Look', [image('image/png')] as never)] };
  expect(carryAudio(model, silent)).toEqual([model, silent]);
});
