import { create } from 'zustand';

export interface SheetOption {
  label: string;
  /** Title of the group it stands in. */
  group?: string;
  disabled?: boolean;
}

export interface SheetState {
  title: string;
  options: SheetOption[];
  /** Position of the chosen option; -1 for none. */
  current: number;
  /** Called with the position of the option that the user chose. */
  pick: (index: number) => void;
}

export const useActionSheet = create<{ sheet: SheetState | null }>()(() => ({ sheet: null }));

/** Shows a sheet in place of the open one, or closes it. */
export const showActionSheet = (sheet: SheetState | null): void => useActionSheet.setState({ sheet });

function titleOf(select: HTMLSelectElement): string {
  const own = select.getAttribute('aria-label') || select.title;
  if (own) return own;
  // The text of a label around the select also holds its options.
  const label = select.labels?.[0]?.cloneNode(true) as Element | undefined;
  label?.querySelector('select')?.remove();
  return (label?.querySelector('.row-label') ?? label)?.textContent?.trim() ?? '';
}

/** Opens the sheet with the options of a select, and chooses in it as a user would. */
export function openSelectSheet(select: HTMLSelectElement): void {
  const [first] = select.options;
  const placeholder = first?.disabled && first.value === '' ? first : null;
  const options = [...select.options].filter((option) => option !== placeholder && !option.hidden);
  showActionSheet({
    title: placeholder ? placeholder.text.trim() : titleOf(select),
    options: options.map((option) => {
      const group = option.closest('optgroup');
      return {
        label: option.label || option.text || '',
        ...(group && { group: group.label }),
        disabled: option.disabled || (group?.disabled ?? false),
      };
    }),
    current: options.findIndex((option) => option.selected),
    pick: (index) => {
      const option = options[index];
      if (!option || !select.isConnected || option.selected) return;
      option.selected = true;
      select.dispatchEvent(new Event('input', { bubbles: true }));
      select.dispatchEvent(new Event('change', { bubbles: true }));
    },
  });
}

let installed = false;

/** Opens every plain select as a sheet, which thumbs reach better than the native list. */
export function installSelectSheets(): void {
  if (installed) return;
  installed = true;
  const selectAt = (event: Event) => {
    const select = event.target instanceof Element ? event.target.closest('select') : null;
    return select && !select.multiple && select.size <= 1 && !select.disabled ? select : null;
  };
  document.addEventListener(
    'mousedown',
    (event) => {
      const select = selectAt(event);
      if (!select) return;
      event.preventDefault();
      select.focus();
    },
    true,
  );
  document.addEventListener(
    'click',
    (event) => {
      const select = selectAt(event);
      if (select) openSelectSheet(select);
    },
    true,
  );
}
