/*
 * Collects name, pattern and, for a notebook, paper size in local state, and hands them to
 * `newInkSource` on submit. The dialog closes at once and doesn't wait for the file.
 */
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { FormActions, isComposing, Modal, Segments } from '../../../kit/controls/index.ts';
import { PatternChoice } from '../paper/PaperControls.tsx';
import { PAPER_SIZES } from '../paper/paper.ts';
import { defaultName, type InkKind, newInkSource } from './new-source.ts';

/** Asks for the name and the paper of a new notebook or canvas. */
export function NewInkDialog({ set, kind, onClose }: { set: string; kind: InkKind; onClose: () => void }) {
  // May stay empty: `newInkSource` then takes the default name, the same one that the placeholder
  // shows.
  const [name, setName] = useState('');
  const [bg, setBg] = useState(kind === 'inkbook' ? 'lines' : 'dots');
  // Only a notebook offers this choice. For a canvas the size is passed along as well, but
  // `newInkSource` doesn't use it there.
  const [size, setSize] = useState('A4');
  const create = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    // The dialog is gone before the file is made, so a failure can only be told in a toast.
    onClose();
    newInkSource(set, name, kind, { bg, size: PAPER_SIZES.find(({ id }) => id === size) }).catch((error) =>
      useAppStore.getState().showToast(cleanErrorText(error)),
    );
  };
  return (
    <Modal title={kind === 'inkbook' ? tx('新建手写笔记') : tx('新建手写画布')} onClose={onClose}>
      <form className="ink-new" onSubmit={create}>
        <input
          className="text-input"
          // biome-ignore lint/a11y/noAutofocus: the name is what is asked for
          autoFocus
          aria-label={tx('名字')}
          placeholder={defaultName(kind)}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
        />
        <PatternChoice value={bg} onChange={setBg} />
        {kind === 'inkbook' && (
          <Segments
            label={tx('纸张大小')}
            value={size}
            options={PAPER_SIZES.map(({ id }) => ({ value: id, label: id }))}
            onChange={setSize}
          />
        )}
        <FormActions ok={tx('创建')} onCancel={onClose} />
      </form>
    </Modal>
  );
}
