/*
 * Lays out what runs the local models: the engines found and how to get one, context length, idle
 * time, the model folder and memory use. What is shown comes from the `status` prop, actions go
 * out through `local`, and their effect returns as a new status. The two pickers bridge that gap
 * by holding the user's choice for a moment. A rejected action shows as a toast; only the error of
 * an engine installation is drawn in place.
 */
import { IDLE_CHOICES } from '@lumivane/ai/local-models';
import type { LocalStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { IconButton, PickerRow, Row, Section } from '../../kit/controls/index.ts';
import { bytesText, Failure, factLine } from './facts.tsx';
import type { LocalService } from './service.ts';

interface Props {
  local: LocalService;
  status: LocalStatus;
}

const CONTEXTS = [4096, 8192, 16_384, 32_768, 65_536, 131_072, 262_144];

/**
 * Takes undefined too, since an optional service method called with `?.` may give no promise. The
 * catch handles the rejection, so a click handler can start an action and leave it.
 */
const tell = (action: Promise<unknown> | undefined) =>
  void action?.catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));

/** Shows a choice at once, until the stored value has caught up with it. */
function useChoice(stored: number, store: (value: number) => Promise<void>) {
  // `replaces` is the stored value at the moment of choosing. With 4096 stored, picking 8192 keeps
  // 8192 with `replaces` 4096, and 8192 is shown for as long as 4096 keeps coming in.
  const [choice, setChoice] = useState<{ value: number; replaces: number }>();
  // Any other stored value ends the choice, be it the chosen one or one set elsewhere. Setting
  // state during render makes React render again at once, and by then there is no choice left, so
  // this doesn't loop.
  if (choice && choice.replaces !== stored) setChoice(undefined);
  function onChange(text: string): void {
    setChoice({ value: Number(text), replaces: stored });
    const storing = store(Number(text));
    // After a failure `stored` may stay as it was, and the check during render would then keep the
    // choice on show. `tell` adds its own catch to the same promise for the toast.
    storing.catch(() => setChoice(undefined));
    tell(storing);
  }
  return { value: String(choice?.value ?? stored), onChange };
}

function GgufEngineRow({ status: { engines } }: Props) {
  // Reads `llama.cpp · LM Studio` when both are there. When neither is, the row shows the links
  // for getting one instead.
  const found = factLine(engines.llama && 'llama.cpp', engines.lmstudio && 'LM Studio');
  const os = useAppStore((state) => state.platform?.os);
  // Until the store has a platform there is no `os`, and the links appear without a command.
  const command = os && { win: 'winget install llama.cpp', mac: 'brew install llama.cpp', linux: '' }[os];
  const howToGet = (
    <>
      {tx('安装其中一个，这里就会自己找到它：')}{' '}
      <a href="https://github.com/ggml-org/llama.cpp/releases" target="_blank" rel="noreferrer">
        llama.cpp
      </a>{' '}
      {command && (
        <>
          (<code>{command}</code>)
        </>
      )}
      {' · '}
      <a href="https://lmstudio.ai" target="_blank" rel="noreferrer">
        LM Studio
      </a>
    </>
  );
  return (
    <Row label={tx('GGUF 引擎')} note={!found && howToGet}>
      <span className="local-value">{found || tx('还没安装')}</span>
    </Row>
  );
}

function MlxEngineRow({ local, status: { engines, installing } }: Props) {
  const present = { own: 'mlx-lm', shared: tx('mlx-lm（用这台电脑上已有的）') };
  // An `installing` record that no longer runs turns the install button into a retry, while its
  // lines and error stay in view. Cancel is offered for as long as the record exists. Either
  // button is left out where the service lacks its method.
  return (
    <div>
      <Row label={tx('MLX 引擎')} note={!engines.mlx && tx('在 Apple 芯片上最快，要下载约 200 MB')}>
        <span className="local-controls">
          {engines.mlx && <span className="local-value">{present[engines.mlx]}</span>}
          {!engines.mlx && !installing?.running && local.installEngine && (
            <button type="button" className="btn s" onClick={() => tell(local.installEngine?.())}>
              {installing ? tx('重试') : tx('安装')}
            </button>
          )}
          {installing && local.cancelInstall && (
            <button type="button" className="btn s" onClick={() => tell(local.cancelInstall?.())}>
              {tx('取消')}
            </button>
          )}
        </span>
      </Row>
      {installing?.lines[0] && <pre className="local-log">{installing.lines.join('\n')}</pre>}
      <Failure text={installing?.error} />
    </div>
  );
}

function FolderRow({ local, status: { dir, defaultDir, disk } }: Props) {
  // `disk` is compared with null rather than tested for truth, so a full disk still reads 0 KB
  // left. The reset button needs a folder that differs from the default.
  return (
    <div className="local-row">
      <Row label={tx('模型文件夹')} note={factLine(dir, disk !== null && tx('剩余 {size}', { size: bytesText(disk) }))}>
        <span className="local-controls">
          {local.reveal && (
            <IconButton label={tx('在文件夹中显示')} onClick={() => tell(local.reveal?.())}>
              <FolderOpen size={15} />
            </IconButton>
          )}
          {local.resetDir && dir !== defaultDir && (
            <button type="button" className="btn s" onClick={() => tell(local.resetDir?.())}>
              {tx('恢复默认')}
            </button>
          )}
          {local.chooseDir && (
            <button type="button" className="btn s" onClick={() => tell(local.chooseDir?.())}>
              {tx('更改…')}
            </button>
          )}
        </span>
      </Row>
    </div>
  );
}

function MemoryRow({ status: { memory } }: Props) {
  const { total, used, swap, pressure, gpuLimit } = memory;
  // Swap is mentioned only when there is some, as `factLine` drops a 0.
  const note = factLine(
    tx('已用 {used}，共 {total}', { used: bytesText(used), total: bytesText(total) }),
    swap && tx('交换 {size}', { size: bytesText(swap) }),
    tx('模型最多可用 {size}', { size: bytesText(gpuLimit) }),
  );
  return (
    <div className="local-row">
      <Row label={tx('内存')} note={note}>
        {pressure !== 'normal' && <span className="local-tag warn">{tx('内存吃紧')}</span>}
      </Row>
      <progress className="local-bar still" aria-label={tx('内存')} max={total} value={used} />
    </div>
  );
}

/** What runs the local models, and how. */
export function EngineSection(props: Props) {
  const { local, status } = props;
  // Both setters are passed on bare, so `useChoice` calls them without `local` as `this`.
  const context = useChoice(status.ctx, local.setCtx);
  const idle = useChoice(status.idle, local.setIdle);
  // The stored context length joins the presets so that the picker has an option for it, and the
  // Set drops it again if it is a preset already. A stored 10000 would come last and read 10K. An
  // idle time of 0 reads as never.
  return (
    <Section title={tx('本地引擎')}>
      <GgufEngineRow {...props} />
      {status.engines.mlxSupported && <MlxEngineRow {...props} />}
      <PickerRow
        label={tx('上下文长度')}
        note={tx('越长越占内存。改动会卸载已加载的模型')}
        options={[...new Set([...CONTEXTS, status.ctx])].map((tokens) => ({
          value: String(tokens),
          label: `${Math.round(tokens / 1024)}K`,
        }))}
        {...context}
      />
      <PickerRow
        label={tx('闲置多久后卸载')}
        options={IDLE_CHOICES.map((n) => ({ value: String(n), label: n ? tx('{n} 分钟', { n }) : tx('从不') }))}
        {...idle}
      />
      <FolderRow {...props} />
      <MemoryRow {...props} />
    </Section>
  );
}
