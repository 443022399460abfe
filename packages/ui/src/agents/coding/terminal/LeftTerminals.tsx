/*
 * Lists the running terminals that have no tab beside the given chat, and opens a tab for the one
 * that is clicked. The platform supplies the list, which is asked for anew when the window gains
 * focus. With nothing to list, no section is shown.
 */
import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { SquareTerminal } from 'lucide-react';
import { useEffect, useReducer } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { openPaneTab, paneOf } from '../../pane-tabs/index.ts';
import { PaneRow, PaneSection } from '../../side-pane/index.ts';
import { useAnswer } from '../../thread/index.ts';

/** The terminals that outlived their window or their chat, to be opened beside this chat. */
export default function LeftTerminals({ chatKey }: { chatKey: string }) {
  // The count itself means nothing; a new value makes `useAnswer` ask again.
  const [asked, ask] = useReducer((count: number) => count + 1, 0);
  // The window comes to the front when another one is closed.
  useEffect(() => {
    window.addEventListener('focus', ask);
    return () => window.removeEventListener('focus', ask);
  }, []);
  const answer = useAnswer('left', () => useAppStore.getState().platform?.terminal?.left(), asked);
  const here = paneOf(chatKey).tabs.map(({ arg }) => arg);
  // A terminal tab carries its key in `arg`, which is what the two lists are compared by. Before
  // the first answer the list is empty.
  const left = answer?.value?.filter(({ key }) => !here.includes(key)) ?? [];
  if (left.length === 0) return null;
  return (
    <PaneSection title={tx('还在运行的终端')}>
      {left.map(({ key, cwd, program }) => (
        <PaneRow
          key={key}
          icon={<SquareTerminal size={15} aria-hidden />}
          label={folderName(cwd)}
          note={program}
          onClick={() => openPaneTab({ kind: 'terminal', arg: key, title: cwd, chatKey })}
        />
      ))}
    </PaneSection>
  );
}
