/*
 * Wraps dialog content in the shared modal layer with a title, a close button, a body and an
 * optional row of buttons. It keeps no open state: the close button and the modal layer receive
 * the same onClose, and the caller has to stop rendering it.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { IconButton, ModalLayer } from '../../kit/controls/index.ts';

export interface MusicDialogProps {
  title: ReactNode;
  onClose: () => void;
  children?: ReactNode;
  /** A row of buttons. */
  foot?: ReactNode;
  /**
   * Added after the frame's own classes, not in place of them.
   */
  className?: string;
  /** Names the dialog for style sheets and tests. */
  name?: string;
}

/** The frame of every music dialog. */
export function MusicDialog({ title, onClose, children, foot, className = '', name }: MusicDialogProps) {
  // A generated id links the heading to the modal layer without clashing with other ids on the
  // page.
  const titleId = useId();
  return (
    <ModalLayer
      titleId={titleId}
      onClose={onClose}
      className={`mu-dl-master mu-pt-dialog ${className}`}
      backdrop="mu-dl-backdrop"
      name={name}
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
    </ModalLayer>
  );
}
