import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useFocusInside } from './focus.ts';
import { closeTopLayer, isComposing, useLayer } from './layers.ts';
import { swallowNextClick } from './outside-click.ts';

export interface ModalProps {
  title: ReactNode;
  children?: ReactNode;
  onClose: () => void;
  /** Shows "完成" in the title row. */
  closeButton?: boolean;
  /** In pixels. */
  width?: number;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

interface ModalLayerProps {
  /** The id of the element that names the dialog. */
  titleId: string;
  onClose: () => void;
  children: ReactNode;
  className?: string;
  /** A class of what lies around the dialog. */
  backdrop?: string;
  /** Names the dialog for style sheets and tests. */
  name?: string;
  /** In pixels. */
  width?: number;
}

/** What every dialog lies in: it keeps keys and presses to itself. Escape and a press beside it close it. */
export function ModalLayer({
  titleId,
  onClose,
  children,
  className = '',
  backdrop = '',
  name,
  width,
}: ModalLayerProps) {
  const box = useRef<HTMLDivElement>(null);
  useLayer(box, true, onClose);
  useFocusInside(box);

  // Keys pressed in a dialog are no commands for the view that opened it, nor for the page behind.
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    event.preventDefault();
    closeTopLayer();
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className={`modal-backdrop ${backdrop}`.trim()}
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
        className={`modal ${className}`.trim()}
        data-dialog={name}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        style={{ width }}
        onMouseDown={stop}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}

/** A dialog over the whole window. Escape and a press beside it close it. */
export function Modal({ title, children, onClose, closeButton = false, width = 420 }: ModalProps) {
  const titleId = useId();
  return (
    <ModalLayer titleId={titleId} onClose={onClose} width={width}>
      <div className="modal-head">
        <h2 className="modal-title" id={titleId}>
          {title}
        </h2>
        {closeButton && (
          <button type="button" className="btn s modal-done" onClick={onClose}>
            {tx('完成')}
          </button>
        )}
      </div>
      {children}
    </ModalLayer>
  );
}
