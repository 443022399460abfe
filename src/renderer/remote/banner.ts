let line: HTMLElement | undefined;

/** One line about the connection, below the page. */
export function showBanner(text?: string): void {
  if (!text) {
    line?.remove();
    line = undefined;
    return;
  }
  if (!line) {
    line = document.createElement('div');
    line.className = 'remote-banner';
    line.setAttribute('role', 'status');
    document.documentElement.append(line);
  }
  line.textContent = text;
}
