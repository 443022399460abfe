/*
 * Offers a bot the task tool, which runs a second agent on a job and returns its closing report as
 * the tool's result. A call resolves the model of the current run, creates the subagent with the
 * stream, hooks and guard from the bot's context, and waits for it to finish. Meanwhile its events
 * pass through shown and are reported under the id of the task call, so the chat can place them
 * there.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { SubEvent } from '@lumivane/core/bots';
import type { SubEvent as AgentSubEvent } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { aiErrorEvent } from '../../model-errors/index.ts';
import { BUILTIN_AGENTS, createSubagent, findAgent, newSubId, subagentTools } from '../../subagents/index.ts';
import { choice, parameters, text } from '../../tool-schema/index.ts';
import type { BotPorts, SubText, ToolsetContext } from '../ports/index.ts';
import { type BotTool, botTool } from './tool.ts';

interface TaskArgs {
  title: string;
  prompt: string;
  type?: string;
}

/** A subagent's progress in the words of a bot's chat. */
function shown(event: AgentSubEvent): SubEvent | SubText | undefined {
  switch (event.type) {
    case 'delta':
      return { t: 'delta', text: event.text };
    // Adds no text and passes on, as drop, what is to be withdrawn, so that output of a broken
    // attempt can be taken back.
    case 'retract':
      return { t: 'delta', text: '', drop: event.text };
    case 'tool_start':
      return { t: 'tool', id: event.id, name: event.name, status: 'run' };
    case 'tool_end':
      return { t: 'tool', id: event.id, name: event.name, status: event.isError ? 'err' : 'ok' };
    case 'error':
      return { t: 'error', message: event.message };
    case 'usage':
      return { t: 'usage', usage: event.usage };
    default:
      // Events without a counterpart in the chat give undefined, which emit below skips.
      return undefined;
  }
}

/** Hands one job to an agent with a context of its own. Its calls pass the bot's gateway, but can't ask the owner. */
export function subagentTool(
  context: ToolsetContext,
  { models, log }: Pick<BotPorts, 'models' | 'log'>,
  tools: () => AgentTool[],
  systemPrompt: () => string,
  windows: boolean,
): BotTool {
  // One list feeds the description, the choice of types and the lookup, so the model is offered
  // the same names that findAgent searches.
  const agents = BUILTIN_AGENTS();
  return botTool<TaskArgs>(
    {
      name: 'task',
      label: tx('子 agent'),
      description: mt(
        `把一件要翻很多资料的事交给一个子 agent。它有自己的上下文，看不到这段对话，也不能问主人；只有最后的报告会回到你这里。两三步就能做完的自己做。类型：\n${agents.map(({ name, description }) => `- ${name}：${description}`).join('\n')}`,
        `Hands one job that needs much reading to a subagent. It has a context of its own, sees nothing of this conversation and cannot ask your owner; only its final report comes back to you. Do yourself what takes two or three steps. Types:\n${agents.map(({ name, description }) => `- ${name}: ${description}`).join('\n')}`,
      ),
      parameters: parameters(
        {
          title: text(mt('几个字的标题，主人会看到', 'A title of a few words, shown to your owner')),
          prompt: text(mt('完整的任务说明', 'The complete task')),
        },
        {
          type: choice(
            agents.map(({ name }) => name),
            mt('类型，默认 general', 'The type; general by default'),
          ),
        },
      ),
    },
    { family: 'own', effect: 'spawn' },
    async ({ title, prompt, type }, { id: parent, signal }) => {
      const { subagent, bot, config, session, run } = context;
      // A model may send an empty type; it is treated like a missing one.
      const def = findAgent(agents, type || undefined);
      subagent.report(parent, { t: 'state', running: true, kind: def.name });
      const model = await models.resolve(run().model);
      if (!model) throw new Error(mt('模型用不了了', 'The model is no longer available'));
      const agent = await createSubagent(
        {
          sessionId: session,
          agents,
          stream: subagent.stream,
          ...subagent.hooks,
          errorEvent: (raw) => aiErrorEvent(raw, bot.name),
          isSubscription: models.isSubscription,
          log: (...parts) => log('bot-subagent', run().id, ...parts),
          model: async () => ({ model, thinkingLevel: models.effort(model, config.effort) }),
          systemPrompt,
          // guard is applied last, around whatever subagentTools returns. Wrapping the inner list
          // instead could let a tool added there run unjudged.
          tools: async (_label, request) => subagent.guard(subagentTools(tools(), request, windows)),
          worktree: async () => null,
        },
        {
          id: newSubId(),
          label: title,
          def,
          emit(event) {
            const progress = shown(event);
            if (progress) subagent.report(parent, progress);
          },
        },
      );
      // Must come before run, or the watcher would miss the first events.
      agent.loop.agent.subscribe(subagent.watch);
      const { text: report, error, stopped } = await agent.run(prompt, signal ?? context.signal);
      // Reported ahead of the two checks below, because either may throw and the chat would go on
      // showing the subagent as running.
      subagent.report(parent, { t: 'state', running: false, kind: def.name });
      // Tested before error, so a stop that also left an error is told as a stop.
      if (stopped) throw new Error(mt('子 agent 被叫停了，没有做完', 'The subagent was stopped before it finished'));
      if (error) throw new Error(`${mt('子 agent 出错了：', 'The subagent failed: ')}${error}`);
      // An empty report is replaced by a sentence, so the bot learns that nothing came back.
      return report || mt('（子 agent 没有交回报告）', '(The subagent did not hand back a report)');
    },
  );
}
