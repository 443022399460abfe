/** A page with a marked line, which becomes a card in a mind map. */
export function FirstDrawing() {
  // The lines are tied to the boxes by their coordinates, so a box can't move alone. The card
  // spans 232 to 338 with its middle at 66 + 29 = 95; the way from the mark ends just before it at
  // 226,95. The branches leave at 338,95 and reach the nodes' left edge, 378, at their middles 39,
  // 95 and 151.
  return (
    <svg className="first-drawing" viewBox="0 0 460 190" aria-hidden="true">
      <g className="page">
        <rect x="12" y="8" width="150" height="174" rx="10" />
        <path d="M34 38h72M34 62h106M34 78h98M34 126h106M34 142h90M34 158h64" />
      </g>
      <rect className="mark" x="28" y="90" width="118" height="20" rx="4" />
      <path className="marked" d="M34 100h106" />
      <path className="way" d="M152 100C196 100 196 95 226 95" />
      <path className="branch" d="M338 95C362 95 352 39 378 39M338 95H378M338 95C362 95 352 151 378 151" />
      <g className="node">
        <rect x="378" y="24" width="70" height="30" rx="8" />
        <rect x="378" y="80" width="70" height="30" rx="8" />
        <rect x="378" y="136" width="70" height="30" rx="8" />
        <path d="M392 39h40M392 95h30M392 151h36" />
      </g>
      <g className="card">
        <rect x="232" y="66" width="106" height="58" rx="10" />
        <path className="edge" d="M236 76v38" />
        <path d="M250 86h70M250 104h48" />
      </g>
    </svg>
  );
}
