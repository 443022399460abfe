import { type EditorView, WidgetType } from '@codemirror/view';
import { loadedTypesetter, loadTypesetter, renderTex } from '../../../kit/typeset/index.ts';

const smallest = 0.55;

/** Shrinks a wide formula until it fits, as cards do. */
function fit(formula: HTMLElement): void {
  // Starts again from full size, so that a formula can grow back when there is more room.
  formula.style.fontSize = '';
  for (let round = 0; round < 3 && formula.clientWidth > 0; round++) {
    const scale = (Number.parseFloat(formula.style.fontSize) || 100) / 100;
    if (formula.scrollWidth <= formula.clientWidth || scale <= smallest) return;
    // With 300 pixels of room and a formula 400 wide at full size, this gives 296 / 400, so 74%.
    // The next round measures the result and corrects it if it is still too wide.
    const wanted = Math.max(smallest, (scale * (formula.clientWidth - 4)) / formula.scrollWidth);
    formula.style.fontSize = `${(wanted * 100).toFixed(2)}%`;
  }
}

const widths = new WeakMap<Element, number>();
let sizes: ResizeObserver | undefined;

/** One observer for all display formulas. Fitting changes the height, so only a new width counts. */
function observeSize(element: HTMLElement): void {
  sizes ??= new ResizeObserver((entries) => {
    for (const { target } of entries) {
      if (widths.get(target) === target.clientWidth) continue;
      widths.set(target, target.clientWidth);
      fit(target as HTMLElement);
    }
  });
  sizes.observe(element);
}

export class MathWidget extends WidgetType {
  readonly tex: string;
  readonly display: boolean;

  constructor(tex: string, display: boolean) {
    super();
    this.tex = tex;
    this.display = display;
  }

  override eq(other: MathWidget): boolean {
    return other.tex === this.tex && other.display === this.display;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement(this.display ? 'div' : 'span');
    element.className = this.display ? 'cm-math cm-math-block' : 'cm-math';
    const render = () => {
      try {
        element.innerHTML = renderTex(this.tex, this.display);
      } catch {
        // TeX that can't be rendered shows as it was written.
        element.textContent = this.tex;
      }
    };
    render();
    if (!loadedTypesetter())
      void loadTypesetter().then(() => {
        render();
        // The new rendering may differ in height, which the editor has to measure again.
        view.requestMeasure();
      });
    if (this.display) observeSize(element);
    return element;
  }

  override destroy(element: HTMLElement): void {
    if (this.display) sizes?.unobserve(element);
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
