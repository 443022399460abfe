/*
 * Chooses what a file tab holds: the file named in its argument, else the project's list, else a
 * hint that the conversation has no folder. Project and changes are read from the session, so the
 * tab follows both.
 */
import { tx } from '@lumivane/core/i18n';
import { FolderOpen } from 'lucide-react';
import { useSession } from '../../chat/index.ts';
import type { PaneTabProps } from '../../pane-tabs/index.ts';
import { PaneNotice } from '../rows.tsx';
import { ChatFilesList } from './ChatFilesList.tsx';
import { FileView } from './FileView.tsx';
import './files.css';

/** One file, or without one the project's files. */
export function FileTab(props: PaneTabProps) {
  const { tab, chatKey } = props;
  const root = useSession(chatKey, (session) => session.project);
  const changed = useSession(chatKey, (session) => session.changed);
  // Comes first, so a file opens even without a project.
  if (tab.arg) return <FileView {...props} path={tab.arg} root={root} />;
  if (root) return <ChatFilesList chatKey={chatKey} root={root} changed={changed ?? []} />;
  return (
    <PaneNotice
      icon={<FolderOpen size={28} strokeWidth={1.4} aria-hidden />}
      text={tx('这段对话还没有文件夹。在输入框下面选一个，或者直接开始聊。')}
    />
  );
}
