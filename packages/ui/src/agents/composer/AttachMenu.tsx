/*
 * Shows the composer's plus button and, while `open`, a menu of what can be attached. The parent
 * owns both the open state and the real work: an entry only closes the menu and reports its kind
 * through `onPick`. The entries go through `offeredFor` with the session key, and those that
 * depend on the device or the conversation carry a `when`.
 */
import { tx } from '@lumivane/core/i18n';
import { Camera, FileUp, Image, Plus } from 'lucide-react';
import { useRef } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, useOutsideClick } from '../../kit/controls/index.ts';
import { isVibeKey } from '../chat/index.ts';
import { type ChatAction, offeredFor } from '../chat-places/index.ts';
import { attempt } from './attempt.ts';
import { DialItem } from './Dial.tsx';

export type AttachKind = 'image' | 'camera' | 'file';

interface AttachMenuProps {
  sessionKey: string;
  open: boolean;
  setOpen: (open: boolean) => void;
  onPick: (kind: AttachKind) => void;
}

/** Neither the button nor its menu takes the keyboard from the composer. */
export function AttachMenu({ sessionKey, open, setOpen, onPick }: AttachMenuProps) {
  const box = useRef<HTMLDivElement>(null);
  const takesPhotos = useAppStore((app) => app.platform?.shell === 'mobile');
  // `box` holds the button as well as the menu, so a press on the button is not an outside click.
  // Otherwise the menu would close first and the click would open it again.
  useOutsideClick(box, open, () => setOpen(false));

  const entries: ChatAction[] = [
    { id: 'image', label: () => tx('上传图片'), note: () => tx('发给 AI 看'), icon: Image, run: () => onPick('image') },
    {
      id: 'camera',
      label: () => tx('拍照'),
      note: () => tx('拍完直接发给 AI 看'),
      icon: Camera,
      when: () => takesPhotos,
      run: () => onPick('camera'),
    },
    {
      id: 'file',
      label: () => tx('上传文件'),
      note: () => tx('存进项目的 uploads/，AI 用工具读'),
      icon: FileUp,
      when: isVibeKey,
      run: () => onPick('file'),
    },
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus where it is
    <div ref={box} onMouseDown={(event) => event.preventDefault()}>
      <IconButton label={tx('上传图片、文件')} aria-haspopup="menu" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Plus size={17} aria-hidden />
      </IconButton>
      {open && (
        <div className="composer-popup attach-menu" role="menu">
          {offeredFor(sessionKey, entries).map(({ id, label, note, icon, run }) => (
            <DialItem
              key={id}
              icon={icon}
              label={label()}
              note={note?.()}
              onPick={() => {
                // Closed before the action starts, so the menu is gone however long the action
                // takes or whether it fails.
                setOpen(false);
                void attempt(() => run(sessionKey));
              }}
            />
          ))}
        </div>
      )}
    </div>
  );
}
