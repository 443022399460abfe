/*
 * Draws the handwriting toolbar from the ink store and writes choices back to it. Tool buttons go
 * through `chooseTool`, which also switches handwriting on, while colours, sizes and the eraser's
 * mode go through `setInk`, which remembers them. The second group of options appears for the pen,
 * marker and eraser while handwriting is on. Undo and redo act on the vault, not on the ink store.
 */
import { tx } from '@lumivane/core/i18n';
import { Eraser, Hand, Highlighter, Lasso, PenLine, Pointer, Redo2, Type, Undo2, X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { runUndo, useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { IconButton, Segments } from '../../../kit/controls/index.ts';
import type { ToolbarTool } from '../../reading-tools/index.ts';
import { ColorInput } from './ColorInput.tsx';
import { inkColor, inkCss, inkName, MARKER_COLORS, normalizeColor, PEN_COLORS } from './palette.ts';
import { chooseTool, letFingerWrite, setInk, setInkActive, useInkStore } from './store.ts';

const TOOLS = [
  { tool: 'pen', Icon: PenLine, label: () => tx('钢笔') },
  { tool: 'marker', Icon: Highlighter, label: () => tx('荧光笔') },
  { tool: 'eraser', Icon: Eraser, label: () => tx('橡皮') },
  { tool: 'lasso', Icon: Lasso, label: () => tx('套索') },
  { tool: 'text', Icon: Type, label: () => tx('文本框') },
] as const;

/**
 * From thin to thick, in document units. A button shows as pressed when its number is exactly the
 * stored one, so a default that is missing here would leave the row with none pressed; 0.004, 0.02
 * and 0.02 are the middle entries.
 */
const SIZES = { pen: [0.0022, 0.004, 0.008], marker: [0.012, 0.02, 0.034], eraser: [0.008, 0.02, 0.05] };
/**
 * Matched to the sizes by index, so there must be a name for each place in the rows above.
 */
const SIZE_NAMES = [() => tx('细笔画'), () => tx('中等笔画'), () => tx('粗笔画')];
/** Colours of the user's own that a row keeps beside the palette's. */
const OWN_COLORS = 2;

/** The entry of a reader's toolbar that switches handwriting on and off. */
export function useInkToggle(): ToolbarTool {
  // The selector limits renders to changes of `active`, so picking a colour does not redraw the
  // reader's toolbar through this hook.
  const active = useInkStore((ink) => ink.active);
  const icon = <PenLine size={17} aria-hidden />;
  return { id: 'ink', icon, label: tx('手写'), on: active, onClick: () => setInkActive(!active) };
}

/**
 * The tools for writing, floating at the foot of the positioned element around it. It shows while handwriting is on;
 * with `always` it stays, and has a hand that puts the pen down.
 */
export function InkTools({ always = false }: { always?: boolean }) {
  const { active, tool: chosen, finger } = useInkStore();
  // Undefined while there is no vault, which disables the button just as false does.
  const canUndo = useAppStore((app) => app.vault?.canUndo);
  const canRedo = useAppStore((app) => app.vault?.canRedo);
  const mayWrite = useMayDo('operate');
  // Without the right to operate the bar is hidden even with `always`. The return stands after the
  // hooks, because React needs them called in the same order at each render.
  if (!mayWrite || (!active && !always)) return null;
  return (
    <div className="ink-tools" role="toolbar" aria-label={tx('手写工具')}>
      <div className="ink-group">
        {always && (
          <IconButton label={tx('浏览（不书写）')} pressed={!active} onClick={() => setInkActive(false)}>
            <Hand size={17} aria-hidden />
          </IconButton>
        )}
        {TOOLS.map(({ tool, Icon, label }) => (
          <IconButton key={tool} label={label()} pressed={active && tool === chosen} onClick={() => chooseTool(tool)}>
            <Icon size={17} aria-hidden />
          </IconButton>
        ))}
        {navigator.maxTouchPoints > 0 && (
          <IconButton label={tx('用手指书写')} pressed={finger} onClick={() => letFingerWrite(!finger)}>
            <Pointer size={17} aria-hidden />
          </IconButton>
        )}
        <hr />
        <IconButton label={tx('撤销')} disabled={!canUndo} onClick={() => void runUndo(false)}>
          <Undo2 size={17} aria-hidden />
        </IconButton>
        <IconButton label={tx('重做')} disabled={!canRedo} onClick={() => void runUndo(true)}>
          <Redo2 size={17} aria-hidden />
        </IconButton>
        {!always && (
          <IconButton label={tx('结束手写')} onClick={() => setInkActive(false)}>
            <X size={17} aria-hidden />
          </IconButton>
        )}
      </div>
      {active && (chosen === 'pen' || chosen === 'marker' || chosen === 'eraser') && (
        <div className="ink-group ink-options">
          {chosen === 'eraser' ? <EraserModes /> : <Colors key={chosen} tool={chosen} />}
          <hr />
          <Sizes tool={chosen} />
        </div>
      )}
    </div>
  );
}

/**
 * The caller keys this by tool, so going from pen to marker mounts it anew. The colour field needs
 * that, as it reads its starting value at mount alone.
 */
function Colors({ tool }: { tool: 'pen' | 'marker' }) {
  // The tool's name builds the store's field names: `pen` reads `penColor` and `penColors`.
  const chosen = useInkStore((ink) => ink[`${tool}Color`]);
  const row = useInkStore((ink) => ink[`${tool}Colors`]);
  const add = (picked: string) => {
    // A picked #1f5fd6 becomes `c:blue`, which has its own shade for dark paper and matches the
    // swatch already in the row.
    const color = normalizeColor(picked);
    const standard = tool === 'pen' ? PEN_COLORS : MARKER_COLORS;
    // The Set drops a repeated colour and keeps its earlier place; the filter leaves what this
    // tool's palette lacks. A pen that picks the palette's yellow therefore keeps `c:yellow` among
    // its own colours.
    const own = [...new Set([...row, color])].filter((one) => !standard.includes(one));
    // The palette leads and the newest own colours follow: with #111111 and #222222 in the row,
    // adding #333333 pushes out #111111. Colour and row are set together, so the chosen one has a
    // swatch at once.
    setInk({ [`${tool}Color`]: color, [`${tool}Colors`]: [...standard, ...own.slice(-OWN_COLORS)] });
  };
  return (
    <>
      {row.map((color) => (
        <button
          key={color}
          type="button"
          className="ink-swatch"
          title={inkName(color)}
          aria-label={inkName(color)}
          aria-pressed={color === chosen}
          style={{ '--swatch': inkCss(color) } as CSSProperties}
          onClick={() => setInk({ [`${tool}Color`]: color })}
        />
      ))}
      <ColorInput value={inkColor(chosen)} label={tx('其他颜色')} onPick={add} />
    </>
  );
}

function Sizes({ tool }: { tool: keyof typeof SIZES }) {
  // Each tool has its own size in the store, so changing the eraser's leaves the pen's as it was.
  const chosen = useInkStore((ink) => ink[`${tool}Size`]);
  // The dots are 4, 8 and 12 pixels wide by index; they show the order and not the true width of a
  // stroke.
  return SIZES[tool].map((size, index) => (
    <IconButton
      key={size}
      label={SIZE_NAMES[index]!()}
      pressed={size === chosen}
      onClick={() => setInk({ [`${tool}Size`]: size })}
    >
      <i className="ink-dot" style={{ width: 4 + 4 * index }} />
    </IconButton>
  ));
}

function EraserModes() {
  const mode = useInkStore((ink) => ink.eraserMode);
  return (
    <Segments
      label={tx('橡皮')}
      value={mode}
      options={[
        { value: 'stroke', label: tx('擦整笔') },
        { value: 'partial', label: tx('擦局部') },
      ]}
      onChange={(eraserMode) => setInk({ eraserMode })}
    />
  );
}
