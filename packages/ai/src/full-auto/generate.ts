/*
 * Turns one request of the driver into one model answer, with clips, time limit and usage taken
 * care of. The request is translated by `neutralToPi`, streamed through a guard shared by all
 * requests, and translated back by `piToReply`. An answer cut off by length is asked for once
 * more, and the usage of both goes into the one reply.
 */
import type { StreamFn } from '@earendil-works/pi-agent-core';
import { type Api, type Model, normalizeContext } from '@earendil-works/pi-ai';
import type { ThinkingLevel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { carryAudio, openaiAudioPayload } from '../hearing/index.ts';
import { type Clips, clipsLabel } from '../listening/index.ts';
import { AFTER_CUT, toolCallsOf } from '../messages/index.ts';
import { addUsage, usageOf } from '../metrics/index.ts';
import { createStreamGuard, type GuardSetting } from '../turn/index.ts';
import { neutralToPi, piToReply } from './model-calls.ts';
import type { AutoDeps } from './run.ts';

export interface GeneratePorts {
  model: Model<Api>;
  effort: ThinkingLevel;
  sessionId: string;
  stream: StreamFn;
  guard?: GuardSetting;
  /** The clips at these paths; none when the model hears nothing now. */
  listen(paths: readonly string[]): Promise<Clips>;
  /** A failed request waits to be sent again. */
  resending(attempt: number, max: number): void;
  /**
   * Asked for each answer, as `usageOf` needs it along with the message.
   */
  isSubscription(provider: string): boolean;
  log(...parts: unknown[]): void;
}

/** Answers the driver's requests with a model. What fails for the moment, breaks or stalls is sent again. */
export function createGenerate(ports: GeneratePorts): AutoDeps['generate'] {
  const { model, effort, sessionId, stream, resending, log } = ports;
  const guard = createStreamGuard(stream, { resending, log, idle: ports.guard });
  return async (request, stop) => {
    const clips = await ports.listen(request.audio ?? []);
    const audio = clips.blocks.length > 0 ? { label: clipsLabel(clips), blocks: clips.blocks } : undefined;
    // Starts after the clips are loaded and spans both attempts, so a second `ask` gets only the
    // time that is left. Zero or no `timeoutSecs` sets no limit.
    const late = request.timeoutSecs ? AbortSignal.timeout(request.timeoutSecs * 1000) : undefined;
    const signal = late ? AbortSignal.any([stop, late]) : stop;
    async function ask(maxTokens?: number) {
      guard.newRun();
      const events = await guard.streamFn(...carryAudio(model, normalizeContext(neutralToPi(request, model, audio))), {
        ...{ sessionId, signal, maxTokens },
        ...(effort !== 'off' && { reasoning: effort }),
        onPayload: (body, { api }) => (api === 'openai-completions' ? openaiAudioPayload(body) : undefined),
      });
      return events.result();
    }
    let reply = await ask();
    let used = usageOf(reply, ports.isSubscription(model.provider));
    // The second attempt replaces the first answer but not its usage, since both were consumed.
    // The caller still counts one request.
    if (reply.stopReason === 'length') {
      reply = await ask(AFTER_CUT);
      used = addUsage(usageOf(reply, ports.isSubscription(model.provider)), used);
    }
    // Must come before `piToReply`, which would report the cut stream merely as 'aborted'. When
    // the user has stopped as well, the stop wins.
    if (late?.aborted && !stop.aborted) throw new Error(tx('模型太久没有回答'));
    // The driver would carry out half a call.
    if (reply.stopReason === 'length' && toolCallsOf(reply).length > 0)
      throw new Error(tx('模型的回复到了长度上限还没写完。请缩短内容，或换一个模型'));
    return { ...piToReply(reply, used), ...(audio && { audioSecs: clips.seconds }) };
  };
}
