/*
 * Shows the folder the AI works in when no project is chosen, and a switch for applying card
 * changes by itself. The folder comes from the agent, the switch from the shared autoApply
 * setting.
 */
import { tx } from '@lumivane/core/i18n';
import { Folder } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { Section, SwitchRow } from '../../../kit/controls/index.ts';
import { autoApply } from '../../chat/index.ts';
import { useAnswer } from './use-answer.ts';

export function AiWorkspaceSection() {
  const [workspace, ask] = useAnswer((agent) => agent.workspace.get());
  // Over a remote link the path is only shown, without the buttons to change it.
  const onComputer = useAppStore((app) => !app.platform?.viaRemote);
  // `how` is also the name of the agent's method. The workspace is read again afterwards, so the
  // row shows what the agent now holds.
  const change = (how: 'choose' | 'reset') =>
    ask(async (agent) => {
      await agent.workspace[how]();
      return agent.workspace.get();
    });
  return (
    <Section title={tx('AI 工作区')} note={tx('阅读助手和没有选项目文件夹的对话在这里工作。')}>
      <div className="row workspace-row">
        <Folder size={16} aria-hidden />
        <span title={workspace?.path ?? undefined}>{workspace?.path ?? '…'}</span>
        {onComputer && (
          <button type="button" className="btn s" onClick={() => void change('choose')}>
            {tx('更换…')}
          </button>
        )}
        {onComputer && workspace?.custom && (
          <button type="button" className="btn s" onClick={() => void change('reset')}>
            {tx('用书库')}
          </button>
        )}
      </div>
      <SwitchRow label={tx('自动应用卡片改动')} checked={autoApply.use()} onChange={(on) => autoApply.set(on)} />
    </Section>
  );
}
