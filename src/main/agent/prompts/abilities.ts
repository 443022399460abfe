import type { SystemPlanInput } from '@lumivane/ai/plan';
import { mt } from '@lumivane/core/i18n';

/** When to reach for a feature's tools; false or empty for a conversation that lacks them. */
type Ability = (plan: SystemPlanInput) => string | false;

const todos: Ability = () =>
  mt(
    '多步的任务先用 todo_write 列出步骤，边做边更新。',
    'For a task of several steps, list them with todo_write and keep the list up to date as you go.',
  );

const background: Ability = ({ sub }) =>
  !sub &&
  mt(
    '不会自己结束或者要跑很久的命令，用 bash 的 run_in_background 放到后台；bash_watch 可以等某一行输出。有结果时你会收到消息，不要轮询。',
    'Commands that never end or run long go to the background with run_in_background of bash; bash_watch waits for a given line. You get a message when there is news, so do not poll.',
  );

const compaction: Ability = () =>
  mt(
    '对话很长时，较早的部分会自动压缩成摘要，所以不必为了省上下文而草草收尾。照摘要里记下的进度和决定接着做，需要原来的内容就重新读。',
    'The older part of a long conversation is summarised automatically, so never cut work short to save context. Go on from the progress and decisions that the summary records, and read again what you need in full.',
  );

const appGuide: Ability = () =>
  mt(
    '关于 Lumivane 本身的问题（功能、快捷键、设置、数据放在哪里），先用 read_app_guide 读使用说明再回答，不要凭印象；里面没写的就说没写。',
    'Answer questions about Lumivane itself (features, shortcuts, settings, where data lives) after reading its guide with read_app_guide, never from impression; if the guide is silent, say so.',
  );

/** One line for each feature; both Zarize and the reading assistant are told these. */
const abilities: Ability[] = [
  todos,
  background,
  compaction,
  // Stays last.
  appGuide,
];

export const moreCapabilities = (plan: SystemPlanInput): string =>
  [
    mt('更多能力：', 'More capabilities:'),
    ...abilities.flatMap((ability) => ability(plan) || []).map((line) => `- ${line}`),
  ].join('\n');
