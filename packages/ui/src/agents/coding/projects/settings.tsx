/*
 * Two settings rows: one shows and changes the folder for new projects, the other reports whether
 * Git is installed and offers to install it. Both show an ellipsis until their answer is there.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { Row, Section } from '../../../kit/controls/index.ts';
import { attempt } from '../../composer/index.ts';
import { useAnswer } from '../../zarize/index.ts';
import { agent, useGitInfo } from './git-status.ts';

export function ProjectsRootRow() {
  const [root, ask] = useAnswer(({ projectsRoot }) => projectsRoot());
  // Only `viaRemote` hides the button; without a platform this is true as well.
  const onComputer = useAppStore((app) => !app.platform?.viaRemote);
  const change = () =>
    ask(async ({ chooseFolder, setProjectsRoot, projectsRoot }) => {
      // Both outcomes return a root: when no folder comes back, nothing is set and the present
      // root is read again.
      const folder = await chooseFolder();
      return folder ? setProjectsRoot(folder) : projectsRoot();
    });
  return (
    <Section>
      <Row label={tx('新项目位置')} note={<span title={root}>{root ?? '…'}</span>}>
        {onComputer && (
          <button type="button" className="btn s" onClick={() => void change()}>
            {tx('更改…')}
          </button>
        )}
      </Row>
    </Section>
  );
}

export function GitSection() {
  const info = useGitInfo();
  // This already reads as not installed while `info` is undefined, so the row has to test `info`
  // before showing it.
  const state = info?.installed ? tx('已安装（{version}）', { version: info.version ?? '' }) : tx('未安装');
  return (
    <Section title="Git">
      <Row label={<span id="settings-git">{info ? state : '…'}</span>}>
        {info?.installed === false && (
          <button type="button" className="btn s" onClick={() => void attempt(agent().gitInstall)}>
            {tx('下载安装')}
          </button>
        )}
      </Row>
    </Section>
  );
}
