/*
 * Gives a chat without a title a short one. `titleChat` takes the owner's first own message and
 * the first reply from the chat's log, and `askForTitle` has a fast model name them. `titleIn`
 * cleans the answer, and an empty result at any step makes the beginning of the owner's message
 * the title. `live.titling` is set before the first wait, so a second call meanwhile returns at
 * once.
 */
import type { RunId } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { modelBeside } from '../../../local-host/index.ts';
import { oneLine } from '../../texts/index.ts';
import { usageBeside } from '../../usage/index.ts';
import { countUsage, type LiveChat, type VaultState } from '../engine.ts';
import { chatChanged } from './chat-log.ts';

const LENGTH = 24;
const ABOUT_PEOPLE = /用户.{0,12}助手|the user|the assistant/i;
const OPENING = /^["'“「《]+/;
const CLOSING = /["'”」》。.]+$/;

const shorten = (text: string, length: number) => oneLine(text).slice(0, length).trim();

/** The title in a model's answer, or nothing when it is none. */
function titleIn(answer: string): string {
  // Without the tags the first line of the answer is taken. `Title: "Trip to Rome."` loses its
  // label, then the opening quote, then the full stop and closing quote together, and leaves `Trip
  // to Rome`.
  const marked = /<title>([\s\S]*?)<\/title>/i.exec(answer)?.[1];
  const line = marked ?? answer.trim().split('\n')[0]!;
  const title = oneLine(line)
    .replace(/^(?:标题|title)\s*[:：]\s*/i, '')
    .replace(OPENING, '')
    .replace(CLOSING, '')
    .trim();
  // More than 30 characters is taken for a sentence and refused, while 25 to 30 are cut to 24. A
  // title that speaks of the user or the assistant retells the talk instead of naming its subject.
  return title.length > 30 || ABOUT_PEOPLE.test(title) ? '' : title.slice(0, LENGTH);
}

async function askForTitle({ host, rt }: VaultState, runId: RunId, said: string, reply: string): Promise<string> {
  const { models, clock } = host.ports;
  const run = (await rt.get(runId))?.run;
  if (!run) return '';
  const { botId, chatId, model: own } = run;
  // None when a model on this computer is gone, and what was said to that one stays here.
  const ref = modelBeside(own, await models.pick('fast'));
  const model = ref && (await models.resolve(ref));
  if (!model) return '';
  const system = mt(
    '给这段对话起一个标题：说它是关于什么事的，不超过 12 个字，不加标点。只回答 <title>标题</title>。',
    'Give this conversation a title that says what it is about, in at most 5 words, without punctuation. Answer only <title>the title</title>.',
  );
  const prompt = `${mt('主人', 'Owner')}: ${shorten(said, 400)}\n\n${mt('回答', 'Answer')}: ${shorten(reply, 600)}`;
  const answer = await models.complete(model)(system, prompt, 64);
  const usage = usageBeside(model, system + prompt, answer, models.isSubscription(model.provider));
  // Counted before the answer is judged, since a failed or refused answer may have used tokens
  // too.
  if (usage) countUsage(host, { at: clock.now(), botId, chatId, runId, model: ref, usage });
  return answer.error === undefined ? titleIn(answer.text) : '';
}

/** Names a new chat after what the owner wrote first. It is tried once. */
export async function titleChat(library: VaultState, live: LiveChat, runId: RunId): Promise<void> {
  const { chat } = live;
  if (chat.kind !== 'chat' || chat.title || live.titling) return;
  live.titling = true;
  const lines = await library.vs.chats.events(chat.botId, chat.id, { after: 0, limit: 200 });
  const said = lines.find((line) => line.t === 'user' && !line.auto);
  if (said?.t !== 'user') return;
  const reply = lines.find((line) => line.t === 'text');
  const answer = await askForTitle(library, runId, said.text, reply?.t === 'text' ? reply.text : '').catch(() => '');
  const title = answer || shorten(said.text, LENGTH);
  // Looked at again, because the chat may have got a title while the model was answering, and that
  // one must not be overwritten.
  if (!title || chat.title) return;
  chat.title = title;
  await chatChanged(library, live);
}
