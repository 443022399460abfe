// How long an answer each of Pi's requests asks for. Providers hold it against the account's balance and limits.
import { AFTER_CUT } from '@lumivane/ai/messages';
import type { ChatModel } from '../models/index.ts';

/** Pi takes this for the longest answer of every model, and would else ask for the model's own. */
export const USUAL_ANSWER = 32_000;
const DEEP_ANSWER = 48_000;

const DEEP = /^(?:high|xhigh|max)$/i;
/** What Pi tells the model in place of a result, when the reply with the call was cut. */
const CUT = 'the response hit the output token limit';
const FIELDS = ['max_tokens', 'max_completion_tokens', 'max_output_tokens', 'maxOutputTokens'];

/** As many bytes as a picture's tokens would take in words. */
const ONE_PICTURE = '.'.repeat(5000);
/** Replies in a row whose calls were cut. */
const MOST_CUTS = 3;

type Json = Record<string, unknown>;

const mayDiffer = (body: Buffer) => ['"high"', '"HIGH"', '"xhigh"', '"max"', CUT].some((words) => body.includes(words));

function roomFor(request: Json, { thinkingConfig }: Json): number {
  const { reasoning_effort, reasoning, output_config } = request;
  if (JSON.stringify(itemsOf(request).slice(-2)).includes(CUT)) return AFTER_CUT;
  const efforts = [reasoning_effort, Object(reasoning).effort, Object(output_config).effort];
  const isDeep = [...efforts, Object(thinkingConfig).thinkingLevel].some((level) => DEEP.test(String(level)));
  return isDeep ? DEEP_ANSWER : USUAL_ANSWER;
}

const withoutPicture = (_: string, value: unknown) =>
  typeof value === 'string' && value.length > ONE_PICTURE.length && !/\s/.test(value.slice(0, 1000))
    ? ONE_PICTURE
    : value;

const itemsOf = ({ messages, input, contents }: Json): unknown[] => [messages ?? input ?? contents ?? []].flat();

/** Pi has the model repeat each call that was cut, without end where the call is too long. */
export function goesInCircles(body: Buffer): boolean {
  if (!body.includes(CUT)) return false;
  let cuts = 0;
  let isFurther = false;
  for (const item of itemsOf(JSON.parse(body.toString())).toReversed()) {
    const { role, type } = Object(item);
    const isResult = role === 'tool' || role === 'user' || type === 'function_call_output';
    if (isResult && !isFurther && !JSON.stringify(item).includes(CUT)) break;
    if (isResult && !isFurther) cuts++;
    isFurther = isResult;
  }
  return cuts >= MOST_CUTS;
}

/** Gives a request more room that thinks deeply, or that repeats a call which was cut for want of it. */
export function withAnswerRoom(
  body: Buffer,
  path: string,
  modelOf: (id: string) => Pick<ChatModel, 'maxTokens' | 'contextWindow'> | undefined,
): Buffer {
  if (!mayDiffer(body)) return body;
  const request: Json = JSON.parse(body.toString());
  const config: Json = Object(request.generationConfig);
  const model = modelOf(String(request.model ?? /\/models\/([^:/]+)/.exec(path)?.[1]));
  if (!model) return body;
  // Three bytes hold about a token.
  const left = model.contextWindow - Math.ceil(Buffer.byteLength(JSON.stringify(request, withoutPicture)) / 3);
  const room = Math.min(roomFor(request, config), model.maxTokens, left);
  // Another amount is Pi's own choice, such as for a summary or a window that is nearly full.
  const asked = [request, config].flatMap((settings) =>
    FIELDS.flatMap((field) => (settings[field] === USUAL_ANSWER ? { settings, field } : [])),
  );
  if (room <= USUAL_ANSWER || asked.length === 0) return body;
  for (const { settings, field } of asked) settings[field] = room;
  return Buffer.from(JSON.stringify(request));
}
