/*
 * Passes a coding task to the `storm` port, waits for its report and meanwhile forwards usage
 * under the id of the calling tool. A stop and a reported error both become thrown errors, so a
 * normal reply means that the job ended without either.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { parameters, text } from '../../tool-schema/index.ts';
import type { Computer, ToolsetContext } from '../ports/index.ts';
import { type BotTool, botTool } from './tool.ts';

const LONGEST_JOB = 60 * 60_000;

/** Hands a coding job to Dudor, which works by itself in the bot's folders. */
export const dudorTool = (storm: NonNullable<Computer['storm']>, context: ToolsetContext): BotTool =>
  botTool<{ task: string; path?: string }>(
    {
      name: 'dudor',
      label: 'Dudor',
      description: mt(
        '把一件编程活交给 Dudor。它在你的文件夹里独立做完，看不到这段对话，也不能问任何人；最后的报告会回到你这里。',
        'Hand a coding job to Dudor. It works by itself in your folders, sees nothing of this conversation and can ask nobody; its final report comes back to you.',
      ),
      parameters: parameters(
        { task: text(mt('完整的任务说明', 'The complete task')) },
        { path: text(mt('在哪个文件夹里做，默认你的工作文件夹', 'Folder to work in; your work folder by default')) },
      ),
    },
    { family: 'own', effect: 'exec_net', risk: 'high', target: ({ path }) => ({ element: String(path ?? '') }) },
    async ({ task, path }, { id: parent, signal }) => {
      // `run()` is asked during the call, so the job takes the model that holds then and not one
      // from when the tool was built.
      const { bot, run, subagent } = context;
      const { report, error } = await storm.run(
        { botId: bot.id, cwd: path, model: run().model, task, timeoutMs: LONGEST_JOB },
        (usage) => subagent.report(parent, { t: 'usage', usage }),
        signal,
      );
      // Comes before the error and the report, so that a job which returns normally after being
      // stopped isn't taken for finished.
      if (signal?.aborted) throw new Error(mt('Dudor 被叫停了，没有做完', 'Dudor was stopped before it finished'));
      // A report that came along with the error is kept below it; the filter avoids a blank tail
      // when there is none.
      if (error) throw new Error([`${tx('Dudor 出错了')}: ${error}`, report].filter(Boolean).join('\n\n'));
      return report || mt('（Dudor 没有交回报告）', '(Dudor did not hand back a report)');
    },
  );
