import { tx } from '@lumivane/core/i18n';
import { type ReactNode, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { isComposing, Modal } from '../../kit/controls/index.ts';
import { saveWebLink } from '../../library/cards/index.ts';
import { SetPicker, useSetList } from '../../library/shelf/index.ts';
import { bareAddress } from '../addresses/index.ts';
import { say } from '../controls/index.ts';
import { isLoadingTitle } from '../tabs/index.ts';

interface AddToSetDialogProps {
  /** Says what is added. */
  children: ReactNode;
  add(set: string): Promise<unknown>;
  onClose(): void;
}

export function AddToSetDialog({ children, add, onClose }: AddToSetDialogProps) {
  const rows = useSetList();
  const [target, setTarget] = useState<string | null>(null);
  async function pick(set: string, name: string): Promise<void> {
    setTarget(set);
    try {
      await add(set);
      say(tx('已加入「{name}」，在集合的原文里打开就能摘录', { name }));
      onClose();
    } catch (error) {
      say(tx('没加进去：{v0}', { v0: cleanErrorText(error) }));
      setTarget(null);
    }
  }
  return (
    <Modal title={tx('加入集合')} width={420} onClose={onClose}>
      <div className="web-form">
        {children}
        <span className="field-label">{tx('放进哪个集合')}</span>
        <SetPicker rows={rows} target={target} onPick={(set, name) => void pick(set, name)} />
        {rows.length === 0 && <p className="web-note">{tx('还没有集合：先回到「阅读」新建一个')}</p>}
      </div>
    </Modal>
  );
}

export function AddPageToSet({ url, title, onClose }: { url: string; title: string; onClose(): void }) {
  const [name, setName] = useState(isLoadingTitle(title) ? '' : title);
  return (
    <AddToSetDialog add={(set) => saveWebLink(set, url, name, false)} onClose={onClose}>
      <label className="field-label">
        {tx('名字')}
        <input
          className="text-input"
          value={name}
          placeholder={bareAddress(url).slice(0, 60)}
          onChange={(event) => setName(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || isComposing(event)) return;
            event.currentTarget.closest<HTMLElement>('[role=dialog]')?.focus();
          }}
        />
      </label>
    </AddToSetDialog>
  );
}
