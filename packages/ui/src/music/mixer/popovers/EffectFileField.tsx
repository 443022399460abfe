/*
 * Shows which file an effect uses, warns when the project reports it missing, and lets the user
 * swap it. The button leads either to a menu of amp models or straight to the file picker. Both
 * ways end in `use`, which replaces the insert's whole node in one edit.
 */
import { tx } from '@lumivane/core/i18n';
import { fileOfEffect } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { ampModelsOf, canPickFile, type FileNode, withFile, withPickedFile } from '../slots/index.ts';

interface EffectFileFieldProps {
  project: ProjectClient;
  strip: string;
  insert: string;
  node: FileNode;
  disabled: boolean;
}

/** The recorded response of a convolution or cabinet, or the trained model of an amp. */
export function EffectFileField({ project, strip, insert, node, disabled }: EffectFileFieldProps) {
  // The assertion relies on the caller: ParamsPopover draws this field only when `fileOfEffect`
  // finds a path in the node.
  const path = fileOfEffect(node)!;
  const isAmp = node.kind === 'tessik.nam';
  const name = isAmp ? tx('箱头模型') : tx('脉冲响应');
  const [missing, setMissing] = useState(false);
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  useEffect(() => {
    // An answer that arrives after the path has changed or the field has gone must not set the
    // warning, so the cleanup clears this flag.
    let shown = true;
    setMissing(false);
    // If the call is not supported, or fails, the warning simply stays off.
    if (project.supports('project.missing'))
      project.call('project.missing', {}).then(
        ({ instruments }) => shown && setMissing(instruments.some(({ files }) => files.includes(path))),
        () => {},
      );
    return () => {
      shown = false;
    };
  }, [project, path]);
  // Picking may yield no node; then nothing is committed.
  const use = (next?: FileNode) =>
    next && commitEdit([{ cmd: 'updateInsert', stripId: strip, insertId: insert, node: next }], name);
  const pick = async () => use(await withPickedFile(node));
  const change = async (button: Element) => {
    // A failed listing counts as an empty one, so the user still gets the file picker.
    const found = isAmp ? await project.listAssets({ types: ['amp'], builtin: false }).catch(() => ({})) : {};
    const models = ampModelsOf(found);
    // A menu holding nothing but the picker entry would be a needless step.
    if (models.length === 0) return pick();
    const { left: x, bottom: y } = button.getBoundingClientRect();
    const items = models.map((model) => ({
      id: model.path,
      label: model.name,
      run: () => void use(withFile(node, model.path)),
    }));
    setMenu({
      x,
      y,
      items: [...items, { separator: true }, { id: '', label: tx('选择文件…'), run: () => void pick() }],
    });
  };
  return (
    <>
      <div className="mu-mx-file" data-f={isAmp ? 'assetPath' : 'irPath'}>
        <span>{name}</span>
        <span title={path}>{path.split(/[\\/]/).at(-1)}</span>
        <button
          type="button"
          className="btn s sm"
          disabled={disabled || !canPickFile()}
          onClick={({ currentTarget }) => void change(currentTarget)}
        >
          {tx('换一个…')}
        </button>
      </div>
      {missing && (
        <p className="mu-mx-note warn">{tx('这个文件不见了，效果现在不起作用。换一个文件，或者把它放回原处。')}</p>
      )}
      {menu && <PopupMenu {...menu} label={name} onClose={() => setMenu(null)} />}
    </>
  );
}
