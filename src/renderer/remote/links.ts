/** Opens a page's links beside it: a tapped one would replace the interface. */
export function keepLinksOutside(): void {
  addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest('a') : null;
    if (!link || event.defaultPrevented || link.target || link.download) return;
    if (!/^https?:$/.test(link.protocol) || link.origin === location.origin) return;
    event.preventDefault();
    window.open(link.href, '_blank', 'noopener');
  });
}
