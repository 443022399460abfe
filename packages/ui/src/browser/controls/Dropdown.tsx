import { type ReactNode, useState } from 'react';
import { IconButton, MenuLayer } from '../../kit/controls/index.ts';

interface DropdownProps {
  label: string;
  icon: ReactNode;
  /** In pixels. */
  width: number;
  role?: 'menu' | 'dialog';
  className?: string;
  children(close: () => void): ReactNode;
}

const PADDING = 8;

/** A button of the toolbar, with what opens below its right edge. */
export function Dropdown({ label, icon, width, role = 'dialog', className, children }: DropdownProps) {
  const [box, setBox] = useState<DOMRect>();
  const close = () => setBox(undefined);
  return (
    <>
      <IconButton
        label={label}
        className={[className, box && 'on'].filter(Boolean).join(' ')}
        aria-haspopup={role}
        aria-expanded={box !== undefined}
        onClick={(event) => setBox(event.currentTarget.getBoundingClientRect())}
      >
        {icon}
      </IconButton>
      {box && (
        <MenuLayer x={box.right - width} y={box.bottom + 4} role={role} label={label} onClose={close}>
          <div className="web-drop" style={{ width: width - PADDING }}>
            {children(close)}
          </div>
        </MenuLayer>
      )}
    </>
  );
}
