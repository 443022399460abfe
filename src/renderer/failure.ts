import { tx } from '@lumivane/core/i18n';

/** A fault in what every feature builds on stops the whole interface. Better its text than an empty window. */
function showFailure({ message }: ErrorEvent): void {
  const root = document.getElementById('root');
  if (!root || root.childElementCount > 0) return;
  const box = document.createElement('div');
  box.setAttribute('role', 'alert');
  box.style.cssText = 'padding: 40px; font: 14px/1.7 system-ui; color: light-dark(#222, #eee)';
  const retry = document.createElement('button');
  retry.textContent = tx('重试');
  retry.onclick = () => location.reload();
  box.append(tx('界面没能启动。重试后仍是这样的话，请重新安装 Lumivane。'), document.createElement('br'), message);
  box.append(document.createElement('br'), retry);
  root.append(box);
}

// The interface's modules run after this one.
addEventListener('error', showFailure);
