export { drawDiagrams } from './draw-diagrams.ts';
export { normalizeDiagramSvg } from './normalize-svg.ts';
