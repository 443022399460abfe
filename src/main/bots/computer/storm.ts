/*
 * Runs one task with the bot's model under the bot's sandbox rules and passes on what its messages
 * cost. prepareRun settles the folder and environment first, then the model is looked up, and
 * stormRun receives both together with the means to build the profile.
 */
import type { Computer } from '@lumivane/ai/bots/ports';
import { usageOf } from '@lumivane/ai/metrics';
import { mt } from '@lumivane/core/i18n';
import { aiModels, isSubscription } from '../../models/index.ts';
import { proInstalled, stormReads, stormRun } from '../../pi/index.ts';
import { prepareRun } from './commands.ts';
import { registrationOf, rootsOf, temporaryFolder } from './folders.ts';
import { botSandboxProfile } from './profile.ts';

/** Dudor as a bot's worker, which runs in the bot's sandbox only. */
export const storm: NonNullable<Computer['storm']> = {
  available: proInstalled,
  async run({ botId, cwd, env, model: { provider, model: id }, task, timeoutMs }, charge, signal) {
    const { folder, env: environment = {} } = prepareRun(cwd, { botId, confine: 'workspace', network: true, env });
    const model = (await aiModels()).getModel(provider, id);
    if (!model) throw new Error(mt('Bot 的模型不可用', "The Bot's model is not available"));
    const tmp = temporaryFolder(botId);
    const reads = stormReads();
    return stormRun({
      id: `${botId}-${Date.now()}`,
      cwd: folder,
      tmp,
      env: environment,
      // A function, since the port to open on localhost is known only to stormRun. The folders
      // from stormReads go into read and appRead alike, because the deny on the data folder would
      // close again those that lie inside it.
      profile: (localPort) =>
        botSandboxProfile({
          ...rootsOf(botId),
          tmp,
          read: [...registrationOf(botId).read, ...reads],
          appRead: reads,
          net: true,
          localPort,
        }),
      model,
      task,
      timeoutMs,
      signal,
      // usageOf may give nothing for a message, and then nothing is charged.
      charge(message) {
        const usage = usageOf(message, isSubscription(provider));
        if (usage) charge(usage);
      },
      log: (...values) => console.warn('[bot-storm]', ...values),
    });
  },
};
