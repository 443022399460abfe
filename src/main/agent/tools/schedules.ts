/*
 * Two tools that have work done later: one wakes this conversation after a delay, the other
 * creates a lasting task or reminder. No timer is kept here. Each run hands its arguments to the
 * window through inPage, and the window's reply becomes the result. canSchedule decides from the
 * plan whether a conversation gets the tools, and schedule_task also prepares the card that the
 * user reads before it runs.
 */
import { checkTaskCall, describeSchedule, MIN_EVERY_MINUTES, type TaskCall } from '@lumivane/ai/schedules';
import { mt, tx } from '@lumivane/core/i18n';
import { runInRenderer } from '../page-calls/index.ts';
import { canSchedule } from '../prompts/index.ts';
import { defineTool, flag, type MainTool, number, parameters, type ToolContext, text } from './tool.ts';

/**
 * Makes the run function for one operation of the window, named by name. The arguments go on
 * unchanged; the window, the conversation and the stop signal come from the context of the call.
 */
const inPage =
  (name: string) =>
  async (args: object, { window, sid, signal }: ToolContext) => {
    const reply = await runInRenderer(window, sid, name, args, signal);
    // A refusal arrives as an ordinary reply, so it is thrown here; otherwise the model would take
    // the failed call for a success.
    if (!reply.ok) throw new Error(reply.error);
    return reply.text ?? '';
  };

/**
 * It has no approval of its own, so when the user is asked, the card shows the label and the
 * arguments as they came.
 */
const wakeUp = () =>
  defineTool({
    name: 'schedule_wakeup',
    label: tx('定时唤醒'),
    description: mt(
      '过一会儿在这段对话里接着做，用来等外面的事（部署、CI、别人的回复）。调用之后就结束这一轮；到时间你会收到 prompt。同时只有一个，新的替换旧的；用户发新消息就作废。后台命令结束时会自己通知你，不用为它定时。',
      'Go on in this conversation after a while, to wait for something outside (a deployment, CI, a reply). End your turn after the call; you get prompt when the time has come. There is one at a time, a new one replaces the former, and a message from the user cancels it. Background commands report their end by themselves and need none.',
    ),
    parameters: parameters(
      { delay_seconds: number(mt('等多少秒，60 到 3600', 'Seconds to wait, 60 to 3600')) },
      {
        prompt: text(mt('醒来时发给你自己的话', 'What you are sent on waking')),
        reason: text(mt('在等什么，一句话，给用户看', 'What you wait for, in a few words for the user')),
      },
    ),
    when: canSchedule,
    run: inPage('schedule_wakeup'),
  });

/**
 * Only kind is required, because the other fields depend on it and this schema does not express
 * that; each text therefore begins with the kind it belongs to. For example, kind daily with time
 * 09:00 and days [1, 5] means nine o'clock on Mondays and Fridays, since 0 is Sunday.
 */
const whenSchema = () =>
  parameters(
    { kind: { type: 'string', enum: ['daily', 'every', 'once'] } },
    {
      time: text(mt('daily：本地时间 HH:MM', 'daily: local time, HH:MM')),
      days: {
        type: 'array',
        items: { type: 'integer' },
        description: mt('daily：周几，0 = 周日；不给就是每天', 'daily: weekdays, 0 = Sunday; every day without it'),
      },
      minutes: number(
        mt(`every：间隔的分钟数，至少 ${MIN_EVERY_MINUTES}`, `every: minutes apart, at least ${MIN_EVERY_MINUTES}`),
      ),
      at: text(mt('once：本地时间 YYYY-MM-DD HH:MM', 'once: local time, YYYY-MM-DD HH:MM')),
    },
  );

const scheduleTask = () =>
  defineTool<TaskCall>({
    name: 'schedule_task',
    label: tx('新建定时任务'),
    description: mt(
      '建一个长期的定时任务或提醒，只在用户要求时使用。它沿用这段对话的项目、权限和模型，应用开着（也包括在后台）时按时运行。用户在左侧栏的「定时任务」里修改或删除。不知道现在几点就先查。',
      'Create a lasting scheduled task or reminder, only when the user asks for one. It takes the project, permission level and model of this conversation, and runs while the application is open, also in the background. The user edits or deletes it under Scheduled Tasks in the sidebar. Look up the present time first if you need it.',
    ),
    parameters: parameters(
      {
        name: text(mt('简短的名字', 'A short name')),
        prompt: text(
          mt(
            '每次要做的事，不看这段对话也能懂；或者提醒的内容',
            'What to do each time, complete without this conversation; or the words of the reminder',
          ),
        ),
        when: whenSchema(),
      },
      {
        mode: {
          type: 'string',
          enum: ['new', 'thread'],
          description: mt(
            'new（默认）每次开新对话；thread 在这段对话里接着做',
            'new (default) opens a new chat each time; thread goes on in this one',
          ),
        },
        remind: flag(mt('只弹出通知，不运行', 'Only show a notification, and run nothing')),
      },
    ),
    when: canSchedule,
    // Its prompt will count as the user's own words, so the user must have read it.
    confirm: true,
    // Runs before the user is asked, so an error from checkTaskCall ends the call without a card.
    // The detail holds the name and the schedule in words, then a blank line and the whole prompt,
    // because that text is what the user agrees to.
    approval(call) {
      const { name, prompt, spec, remind } = checkTaskCall(call);
      const title = remind ? tx('新建提醒') : tx('新建定时任务');
      return { title, detail: `${name} · ${describeSchedule(spec)}\n\n${prompt}` };
    },
    run: inPage('schedule_task'),
  });

export const scheduleTools = (): MainTool[] => [wakeUp(), scheduleTask()];
