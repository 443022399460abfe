/*
 * Shows one installed model with its facts and the actions on it: allowing tools, revealing,
 * deleting, loading and unloading. Whether it is loaded or loading is read from the shared
 * `status`, so the row changes when a new status arrives and not when a button is pressed. Actions
 * go through `run`, which keeps their error in the row, ahead of the model's own.
 */
import type { InstalledModel, LocalStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FolderOpen, Trash2, Wrench } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { ConfirmDialog, IconButton, Row } from '../../kit/controls/index.ts';
import { bytesText, Failure, FitTag, factLine } from './facts.tsx';
import { progressText } from './LocalModelLoading.tsx';
import type { LocalService } from './service.ts';

interface InstalledRowProps {
  local: LocalService;
  model: InstalledModel;
  status: LocalStatus;
}

export function InstalledRow({ local, model, status }: InstalledRowProps) {
  const { key, name, path } = model;
  const [failure, setFailure] = useState('');
  const [asked, setAsked] = useState(false);
  const [deleting, setDeleting] = useState(false);
  // The status speaks of one engine and one load for all models, so each row claims them only when
  // the key is its own.
  const engine = status.engine?.key === key ? status.engine : undefined;
  const loading = status.loading?.key === key ? status.loading : undefined;

  // Takes care of the rejection itself, so the promise it returns fulfils even when the action
  // failed. `load` relies on that.
  async function run(action: Promise<unknown> | undefined): Promise<void> {
    setFailure('');
    await action?.catch((error) => setFailure(cleanErrorText(error)));
  }

  // `asked` keeps the button disabled from the click until the call settles, covering the time
  // before `status.loading` names this model. It is released after a failure too, so loading can
  // be tried again.
  function load(): void {
    setAsked(true);
    void run(local.load(key)).then(() => setAsked(false));
  }

  const facts = factLine(
    model.publisher,
    model.format.toUpperCase(),
    model.quant,
    bytesText(model.size),
    model.vision && tx('能看图'),
    model.toolsOff && tx('不调用工具'),
  );
  const label = (
    <>
      {name}
      {engine && <span className="local-tag good">{factLine(tx('已加载'), engine.mem && bytesText(engine.mem))}</span>}
      <FitTag fit={model.fit} />
    </>
  );
  // Loading wins over loaded, so a row for which both hold offers cancel. The wrench is pressed
  // while tools are allowed, and the value to switch to is therefore the present `toolsOff`.
  // Loading goes by `key`, while revealing and deleting files go by `path`.
  return (
    <div className="local-row">
      <Row label={label} note={loading ? `${status.busy} ${progressText(loading)}` : facts}>
        <span className="local-controls">
          <IconButton
            label={tx('允许调用工具（小模型常常用不好工具）')}
            pressed={!model.toolsOff}
            onClick={() => void run(local.setTools(key, model.toolsOff))}
          >
            <Wrench size={15} />
          </IconButton>
          {local.reveal && (
            <IconButton label={tx('在文件夹中显示')} onClick={() => void run(local.reveal?.(path))}>
              <FolderOpen size={15} />
            </IconButton>
          )}
          {local.delete && (
            <IconButton label={tx('删除')} onClick={() => setDeleting(true)}>
              <Trash2 size={15} />
            </IconButton>
          )}
          {loading || engine ? (
            <button
              type="button"
              className="btn s"
              onClick={() => void run(loading ? local.cancelLoad() : local.unload())}
            >
              {loading ? tx('取消') : tx('卸载模型')}
            </button>
          ) : (
            <button type="button" className="btn s" disabled={asked || !model.backend} onClick={load}>
              {tx('加载')}
            </button>
          )}
        </span>
      </Row>
      <Failure text={failure || model.error} />
      {deleting && (
        <ConfirmDialog
          title={tx('删除模型 {name}？', { name })}
          message={tx('它的文件（{size}）会移到系统的废纸篓。', { size: bytesText(model.size) })}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // The dialog closes whatever the answer, and a failed deletion is then reported in the
            // row.
            setDeleting(false);
            if (confirmed) void run(local.delete?.(path));
          }}
        />
      )}
    </div>
  );
}
