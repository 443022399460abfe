/*
 * Greets the user in an empty chat and offers a few prepared prompts. The greeting depends on the
 * user's rights, the available models and the chosen project, in that order; the prompts depend on
 * the project alone. A prompt sends nothing: it goes into the draft, where it can be edited first.
 */
import { tx } from '@lumivane/core/i18n';
import { Bug, ChartColumn, Compass, FlaskConical, FolderOpen, PanelsTopLeft } from 'lucide-react';
import { type Icon, useMayDo } from '../../../frame/app/index.ts';
import { isHubChat, useSession } from '../../chat/index.ts';
import { attempt, focusComposer, isBlank, setDraftText, useDraft } from '../../composer/index.ts';
import { NoModelWelcome, useAiStatus } from '../../models/index.ts';
import { chooseFolderFor } from '../actions.ts';
import { chosenProject } from '../list/projects.ts';
import { useProjectName } from './FolderPicker.tsx';

/** Known to be so, not merely unknown yet. An outside shell brings its own. */
export function useHasNoModel(key: string): boolean {
  const onHub = useSession(key, isHubChat);
  // While the status is unknown the comparison is `undefined === 0`, thus false, and no setup
  // screen flashes up during loading. Only a list that has arrived empty counts, and only for
  // chats that are not on the hub.
  return useAiStatus()?.available.length === 0 && !onHub;
}

export function Welcome({ sessionKey }: { sessionKey: string }) {
  const name = useProjectName(sessionKey);
  const mayWrite = useMayDo('operate');
  const noModel = useHasNoModel(sessionKey);
  // Comes before the model check: someone who may only read has no use for an invitation to set up
  // a model.
  if (!mayWrite)
    return (
      <div className="vibe-welcome">
        <h2>{tx('看看电脑上的对话')}</h2>
        <p>{tx('从左上角的列表里选一段。')}</p>
      </div>
    );
  if (noModel) {
    return (
      <NoModelWelcome
        className="vibe-welcome"
        text={tx(
          'Zarize 能读写文件、运行命令，替你把事情做完。它用的是你自己的模型：填一个 API 密钥，或者用订阅登录。',
        )}
      />
    );
  }
  return (
    <div className="vibe-welcome">
      <h2>{name ? tx('想在 {name} 里做点什么？', { name }) : tx('今天想做点什么？')}</h2>
      <p>
        {name
          ? tx('说出你想要的结果，Zarize 会读代码、改文件、运行命令。')
          : tx('选一个文件夹，让 Zarize 在里面干活；也可以直接聊。')}
      </p>
    </div>
  );
}

type Starter = [label: string, icon: Icon, text: string];

/**
 * A function rather than a constant, so that `tx` runs at each render and not once when the module
 * loads.
 */
const inProject = (): Starter[] => [
  [tx('了解这个项目'), Compass, tx('带我了解这个项目：它做什么，代码怎么组织，怎么运行。')],
  [tx('找找问题'), Bug, tx('看看这个项目里最可能出错的地方，按严重程度列出来，先别改。')],
  [tx('补上测试'), FlaskConical, tx('找出最缺测试的一处，为它补上测试并运行。')],
];
/**
 * The web page prompt ends in a colon, as the user is to complete it before sending.
 */
const inNone = (): Starter[] => [
  [tx('做一个网页'), PanelsTopLeft, tx('做一个单文件的网页：')],
  [tx('分析数据'), ChartColumn, tx('分析我附上的数据，告诉我最值得注意的几点。')],
];

/** A few ways to begin. They only fill the composer. */
export function Starters({ sessionKey }: { sessionKey: string }) {
  // Everyday folders count as no project here, so such a chat still gets the folder button and the
  // general prompts.
  const project = useSession(sessionKey, chosenProject);
  // As soon as the draft has content the row becomes inert: it stays in the page but takes neither
  // clicks nor focus, so a starter cannot overwrite what someone has typed. Emptying the draft
  // brings it back, if there is a model.
  const blank = useDraft(sessionKey, isBlank);
  const noModel = useHasNoModel(sessionKey);
  return (
    <div className="vibe-starters" inert={!blank || noModel}>
      {!project && (
        <button type="button" onClick={() => void attempt(() => chooseFolderFor(sessionKey))}>
          <FolderOpen size={14} aria-hidden />
          {tx('选择项目文件夹')}
        </button>
      )}
      {(project ? inProject() : inNone()).map(([label, StarterIcon, text]) => (
        <button
          key={label}
          type="button"
          onClick={() => {
            // Filling the draft makes this row inert, and an inert button cannot keep the focus,
            // so it is handed to the composer right away.
            setDraftText(sessionKey, text);
            focusComposer(sessionKey);
          }}
        >
          <StarterIcon size={14} aria-hidden />
          {label}
        </button>
      ))}
    </div>
  );
}
