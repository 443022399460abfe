import type { Api, Model } from '@earendil-works/pi-ai';
import { mt } from '@lumivane/core/i18n';
import type { Block, Message } from '../messages/index.ts';

/** The interfaces through which sound can be sent. */
const HEARING_APIS = new Set<Api>(['openai-completions', 'google-generative-ai', 'google-vertex']);

/** Whether a model takes sound. The library's own types know only text and pictures. */
export const hearsAudio = ({ api, input }: Pick<Model<Api>, 'api' | 'input'>): boolean =>
  HEARING_APIS.has(api) && (input as string[]).includes('audio');

const isSound = (block: Block) => block.type === 'image' && block.mimeType.startsWith('audio/');

function withoutPictures<M extends Message>(message: M): M {
  if (message.role !== 'user' && message.role !== 'toolResult') return message;
  if (typeof message.content === 'string') return message;
  const content = message.content.map((block) =>
    block.type === 'image' && !isSound(block)
      ? { type: 'text', text: mt('[模型看不了图片，已省略]', '[Picture omitted: this model cannot see]') }
      : block,
  );
  return { ...message, content };
}

/**
 * A request whose sound reaches the model. Sound rides in image blocks, which the library keeps from models that don't
 * see; so those are said to see for this one request, and get no real picture.
 */
export function carryAudio<C extends { messages: Message[] }>(model: Model<Api>, context: C): [Model<Api>, C] {
  const hasSound = context.messages.some(
    ({ role, content }) => role === 'user' && typeof content !== 'string' && content.some(isSound),
  );
  if (!hasSound || model.input.includes('image')) return [model, context];
  return [
    { ...model, input: [...model.input, 'image'] },
    { ...context, messages: context.messages.map(withoutPictures) },
  ];
}
