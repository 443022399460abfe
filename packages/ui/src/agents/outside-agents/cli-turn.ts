/*
 * Hands delegated and phone requests to their own runners and deals with the rest here: it lists
 * sessions, or opens a chat, runs the prompt in it and posts progress and then the result. Input
 * can arrive before the chat exists, so the receiver and the run share `key` and `cancelled`.
 */
import type { CliTurnHandler } from '@lumivane/core/capabilities';
import type { CliTurnInput, CliTurnReply, CliTurnRequest } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import { splitKey, steerOrQueue, stopTurn } from '../chat/index.ts';
import { toolLabel } from '../thread/index.ts';
import { listSessions } from './delegated-looks.ts';
import { runDelegated } from './delegated-turn.ts';
import { runForPhone } from './phone-turn.ts';
import { followTurn } from './progress.ts';
import { newChat, resumedChat, runTask } from './task.ts';

/** Runs a turn from the command line as a Zarize conversation, which the user can watch, answer and continue. */
export const cliTurnHandler: CliTurnHandler = async (received, post, setInput) => {
  const request = received as CliTurnRequest;
  const reply: (message: CliTurnReply) => void = post;
  if (request.botTask) return runDelegated(request, reply, setInput);
  if (request.remoteReply) return runForPhone(request, reply, setInput);
  let key: string | undefined;
  let cancelled = false;

  setInput((message) => {
    const input = message as Exclude<CliTurnInput, 'begin' | { receipt: string }>;
    if (input === 'cancel') {
      cancelled = true;
      // Without a `key` there is no turn to stop yet; the flag alone then ends the run once the
      // chat is open.
      if (key) void stopTurn(key);
      return;
    }
    // Text that was not taken is sent back, so the user can repeat it. This also happens to a
    // message that comes before the chat is there.
    const done = (taken: boolean) =>
      taken || reply({ progress: `\n${tx('这句话没有送进去，请再发一次：{text}', { text: input.text })}\n` });
    if (key) steerOrQueue(key, input.text, { mode: input.mode }, done);
    else done(false);
  });

  try {
    const { list, project, resume, prompt } = request;
    if (list) return reply({ id: '', text: await listSessions(project) });
    const chat = await (resume ? resumedChat(resume, project) : newChat(request));
    // Nothing is awaited between this check and setting `key`, so a cancellation is caught either
    // here or by `stopTurn`.
    if (cancelled) throw new Error('CLI turn cancelled');
    key = chat;
    const news = followTurn(toolLabel);
    const text = await runTask(key, prompt, {
      follow(messages) {
        const progress = news(messages);
        if (progress) reply({ progress });
      },
      asks: (title) => reply({ progress: `? ${tx('请到 Lumivane 里回答：{title}', { title })}\n` }),
      notice: (notice) => reply({ progress: `${notice}\n` }),
    });
    reply({ id: splitKey(key).chatId, text });
  } catch (error) {
    // The id is missing if the failure came before the chat was ready.
    reply({ error: cleanErrorText(error), id: key && splitKey(key).chatId });
  }
};
