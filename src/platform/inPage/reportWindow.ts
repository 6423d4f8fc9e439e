import type { Line } from '../line/line.ts';

/** Tells the main process what no event of the browser tells: size, focus and visibility of the window. */
export function reportWindow(line: Line) {
  let scale = 0;
  const report = () => {
    line.post('window:state', {
      content: { width: innerWidth, height: innerHeight },
      outer: { width: outerWidth, height: outerHeight },
      visible: document.visibilityState === 'visible',
      focused: document.hasFocus(),
    });
    if (scale === devicePixelRatio) return;
    scale = devicePixelRatio;
    line.post('page:scaled');
  };
  for (const event of ['resize', 'focus', 'blur', 'load']) addEventListener(event, report);
  document.addEventListener('visibilitychange', report);
}
