/*
 * Lets a model judge a call that would otherwise need the owner, and charges each request to the
 * run. It prefers a fast model that fits beside the run's own, falls back to the run's own, and
 * leaves the question to the owner when neither can be had.
 */
import type { Api, Model } from '@earendil-works/pi-ai';
import type { BotRun, BotUsage } from '@lumivane/core/bots';
import { modelBeside } from '../../local-host/index.ts';
import type { AskReason, GatewayCall, JudgeVerdict } from '../ports/index.ts';
import { usageBeside } from '../usage/index.ts';
import type { RunContext } from './context.ts';
import { judgeApproval, judgeDuty, judgeRules, outsideKinds } from './judge.ts';
import type { BotRunsOptions } from './types.ts';

type Spend = (context: RunContext, usage: BotUsage, model?: BotRun['model']) => void;

/** Gives the function that asks a small model, at the run's cost, whether a call may pass without the owner. */
export function createCallJudge(options: Pick<BotRunsOptions, 'ports' | 'rules'>, spend: Spend) {
  const { clock, models } = options.ports;

  /** A request beside the conversation, which the owner pays as well. */
  const completion =
    (context: RunContext, model: Model<Api>): ReturnType<typeof models.complete> =>
    async (system, prompt, ...limits) => {
      // Usage is worked out only after an answer has come, so a request that throws adds nothing
      // here. It is booked on the model that answered, not on the run's.
      const answer = await models.complete(model)(system, prompt, ...limits);
      const usage = usageBeside(model, system + prompt, answer, models.isSubscription(model.provider));
      if (usage) spend(context, usage, { provider: model.provider, model: model.id });
      return answer;
    };

  return async function judgeCall(context: RunContext, call: GatewayCall, why: AskReason): Promise<JudgeVerdict> {
    const { run, bot, signal } = context;
    // Being async, this turns even a direct throw into a rejection, which the catches below make
    // null.
    const resolve = async (ref: BotRun['model'] | null) => (ref ? models.resolve(ref) : null);
    const quick = await resolve(modelBeside(run.model, await models.pick('fast'))).catch(() => null);
    const model = quick ?? (await resolve(run.model).catch(() => null));
    if (!model) return { decision: 'ask', outcome: 'no-model' };
    // When the rules can't be read, the judge goes on with none of either kind.
    const rules = await options.rules().then(
      (view) => judgeRules(view, bot),
      () => ({ always_ask: [], allow: [] }),
    );
    const { action: facts, args } = call;
    const { ownerSaid, unattended } = run;
    return judgeApproval(
      { facts, args, ownerSaid, duty: judgeDuty(bot), rules, why, unattended, taint: outsideKinds(run) },
      { complete: completion(context, model), after: clock.after, signal, model: `${model.provider}/${model.id}` },
    );
  };
}
