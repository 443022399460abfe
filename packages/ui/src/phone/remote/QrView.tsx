import { tx } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { encode } from 'uqr';

/** The QR code of a text. It stays dark on light in every theme, for some cameras read nothing else. */
export function QrView({ text, size = 180 }: { text: string; size?: number }) {
  const { side, path } = useMemo(() => {
    const { data, size: modules } = encode(text, { ecc: 'M', border: 2 });
    const dark = data.flatMap((row, y) => row.flatMap((on, x) => (on ? [`M${x} ${y}h1v1h-1z`] : [])));
    return { side: modules, path: dark.join('') };
  }, [text]);
  return (
    <svg className="qr" role="img" aria-label={tx('二维码')} width={size} height={size} viewBox={`0 0 ${side} ${side}`}>
      <rect width={side} height={side} fill="#fff" />
      <path d={path} fill="#000" shapeRendering="crispEdges" />
    </svg>
  );
}
