import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import {
  closeTopLayer,
  IconButton,
  isComposing,
  swallowNextClick,
  useFocusInside,
  useLayer,
} from '../../kit/controls/index.ts';

export interface MusicDialogProps {
  title: ReactNode;
  onClose: () => void;
  children?: ReactNode;
  /** A row of buttons. */
  foot?: ReactNode;
  className?: string;
  /** Names the dialog for style sheets and tests. */
  name?: string;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** The frame of every music dialog. */
export function MusicDialog({ title, onClose, children, foot, className = '', name }: MusicDialogProps) {
  const box = useRef<HTMLDivElement>(null);
  const titleId = useId();
  useLayer(box, true, onClose);
  useFocusInside(box);

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    event.preventDefault();
    closeTopLayer();
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className="modal-backdrop mu-dl-backdrop"
      onMouseDown={(event) => {
        event.stopPropagation();
        if (event.button !== 0) return;
        if (event.nativeEvent.isTrusted) swallowNextClick();
        onClose();
      }}
      onClick={stop}
      onDoubleClick={stop}
      onPointerDown={stop}
      onContextMenu={stop}
      onKeyDown={onKeyDown}
    >
      <div
        ref={box}
        className={`modal mu-dl-master mu-pt-dialog ${className}`}
        data-dialog={name}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        onMouseDown={stop}
      >
        <header className="mu-dl-mhead">
          <h2 className="modal-title" id={titleId}>
            {title}
          </h2>
          <IconButton label={tx('关闭')} onClick={onClose}>
            <X size={16} aria-hidden />
          </IconButton>
        </header>
        <div className="mu-dl-mbody">{children}</div>
        {foot && <footer className="modal-actions mu-dl-mfoot">{foot}</footer>}
      </div>
    </div>,
    document.body,
  );
}
