import { tx } from '@lumivane/core/i18n';
import { FileText } from 'lucide-react';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { isComposing } from '../../kit/controls/index.ts';
import { keyName } from '../../kit/shortcuts/index.ts';
import { useSession } from '../chat/index.ts';
import type { EngineBoxProps } from '../chat-places/index.ts';
import { ComposerBox, draftOf, setDraftText, useDraft } from '../composer/index.ts';
import { corvash } from '../hub/index.ts';
import { useAnswer } from '../thread/index.ts';
import { matchingFiles, mentionQuery, useComposerHistory, useHubSlashCommands, withMention } from './aids.ts';
import { useShell } from './choice.ts';
import { HubDials } from './HubDials.tsx';

interface HubAtFileMenuProps {
  items: string[];
  sel: number;
  onPick: (index: number) => void;
  onHover: (index: number) => void;
}

function HubAtFileMenu({ items, sel, onPick, onHover }: HubAtFileMenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.children[sel]?.scrollIntoView({ block: 'nearest' });
  }, [sel]);
  if (items.length === 0) return null;
  return (
    <div ref={list} className="composer-popup slash-menu" role="listbox" aria-label={tx('项目文件')}>
      {items.map((path, index) => (
        <button
          key={path}
          type="button"
          role="option"
          tabIndex={-1}
          className="menu-item"
          aria-selected={index === sel}
          title={path}
          onMouseMove={() => onHover(index)}
          onMouseDown={(event) => {
            event.preventDefault();
            onPick(index);
          }}
        >
          <FileText size={14} aria-hidden />
          <b>{path.slice(path.lastIndexOf('/') + 1)}</b>
          <span>{path.slice(0, Math.max(0, path.lastIndexOf('/')))}</span>
        </button>
      ))}
    </div>
  );
}

function useFileMentions(key: string, root = '') {
  const query = useDraft(key, ({ text }) => mentionQuery(text));
  const files = useAnswer(query === undefined ? '' : root, () => corvash().files(root))?.value;
  const [menu, setMenu] = useState({ query, sel: 0, closed: false });
  if (menu.query !== query) setMenu({ query, sel: 0, closed: false });
  const found = useMemo(() => (files && query !== undefined ? matchingFiles(files, query) : []), [files, query]);
  const items = menu.closed ? [] : found;
  const sel = Math.min(menu.sel, items.length - 1);
  const onPick = (index: number) => setDraftText(key, withMention(draftOf(key).text, items[index]!));
  const onHover = (index: number) => setMenu({ ...menu, sel: (index + items.length) % items.length });

  /** Tells whether it has taken the key. */
  function onKey(event: KeyboardEvent): boolean {
    const actions: Record<string, (() => void) | undefined> = {
      ArrowDown: () => onHover(sel + 1),
      ArrowUp: () => onHover(sel - 1),
      Enter: () => onPick(sel),
      Tab: () => onPick(sel),
      Escape: () => setMenu({ ...menu, closed: true }),
    };
    const action = items.length > 0 && !event.shiftKey && !isComposing(event) && actions[event.key];
    if (!action) return false;
    event.preventDefault();
    action();
    return true;
  }
  return { items, sel, onPick, onHover, onKey };
}

/** The composer with the shell's commands, the project's files and the earlier messages at hand. */
export function HubBox({ suggestions, ...props }: EngineBoxProps) {
  const { sessionKey } = props;
  const slashText = useDraft(sessionKey, ({ text }) => (text.startsWith('/') ? text : ''));
  const shell = useSession(sessionKey, ({ harness }) => harness?.shell);
  const root = useSession(sessionKey, (session) => session.project);
  const commands = useHubSlashCommands(slashText, shell, root);
  const { onKey, ...mentions } = useFileMentions(sessionKey, root);
  const browse = useComposerHistory(sessionKey);
  const running = useSession(sessionKey, (session) => session.running);
  const caps = useShell(sessionKey)?.caps;
  const hasOwnKey = caps?.alternateSendShortcut === true;
  /** The key by which this shell's own users speak into a running turn. */
  function interject(event: KeyboardEvent): boolean {
    const { altKey, ctrlKey, metaKey } = event;
    if (!running || !hasOwnKey || !altKey || ctrlKey || metaKey || keyName(event) !== 'M' || isComposing(event))
      return false;
    event.preventDefault();
    props.onSend('steer');
    return true;
  }
  return (
    <ComposerBox
      {...props}
      suggestions={[...suggestions, ...commands.filter(({ name }) => !suggestions.some((own) => own.name === name))]}
      onKey={(event, busy) => onKey(event) || interject(event) || browse(event, busy)}
      canPlan={caps?.plan !== false}
      chips={<HubAtFileMenu {...mentions} />}
      end={<HubDials sessionKey={sessionKey} />}
    />
  );
}
