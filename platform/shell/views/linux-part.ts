/*
 * Makes one X11 window look like a part of another by calling Xlib and its shape extension through
 * koffi. The setup opens a connection to the display, asks for a window without a frame and ties
 * it to its owner. The returned methods then show, hide or cut out the window over that same
 * connection. Xlib queues requests inside the process, so each sequence of them ends with a flush.
 */
import { delay } from '../../../shared/async/time-limit.ts'
import { loadKoffi } from '../../koffi.ts'
import type { WindowHandle } from '../windows-calls.ts'
import type { WindowPart } from './window-part.ts'

/** Uses X11, which most desktops support at least beside their own window system. */
export function linuxPart(window: WindowHandle, owner: WindowHandle): WindowPart {
  const { display, ...calls } = declareCalls()
  // False creates the atom when no program has used it yet. It serves below as both the name and
  // the type of the property.
  const hints = calls.XInternAtom(display, '_MOTIF_WM_HINTS', false)
  // Ask the window manager for no title bar and border: flag 2 makes the third number count, and 0 means no decoration
  calls.XChangeProperty(display, window, hints, hints, 32, 0, new BigUint64Array([2n, 0n, 0n, 0n, 0n]), 5)
  calls.XSetTransientForHint(display, window, owner)
  calls.XFlush(display)
  return {
    async setVisible(visible) {
      // A window manager minimises the owner together with its transient windows, so detach a hidden window
      if (visible) calls.XSetTransientForHint(display, window, owner)
      else calls.XDeleteProperty(display, window, calls.XInternAtom(display, 'WM_TRANSIENT_FOR', false))
      // The hint has already been changed here, so the window manager finds the right owner, or
      // none, when it handles this request.
      if (visible) calls.XMapWindow(display, window)
      else calls.XIconifyWindow(display, window, calls.XDefaultScreen(display))
      calls.XFlush(display)
      // a window position that is set at this moment gets lost
      if (visible) await delay(100)
    },
    setShape(areas, width) {
      const size = [0]
      const unused = [0]
      calls.XGetGeometry(display, window, [0n], unused, unused, size, unused, unused, unused)
      // The areas use units in which the window is `width` wide, but X11 counts pixels. A window
      // of 1600 pixels with a `width` of 800 gives 2, so a left edge of 10 becomes 20.
      const scale = (size[0] ?? width) / width
      const sides = areas.flatMap(area => [area.left, area.top, area.width, area.height])
      const rectangles = Int16Array.from(sides, side => Math.round(side * scale))
      // Replaces the former shape, so `areas` has to list everything that stays visible. Four
      // 16-bit numbers in a row make one rectangle.
      calls.XShapeCombineRectangles(display, window, 0, 0, 0, rectangles, areas.length, 0, 0)
      calls.XFlush(display)
    },
  }
}

function declareCalls() {
  const koffi = loadKoffi()
  const x11 = koffi.load('libX11.so.6')
  const extensions = koffi.load('libXext.so.6')
  // Null picks the display that the `DISPLAY` variable names.
  const display = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) throw new Error('No X11 display')
  return {
    display,
    XInternAtom: x11.func('ulong XInternAtom(void *display, const char *name, bool onlyIfThere)'),
    XChangeProperty: x11.func(
      'int XChangeProperty(void *display, ulong window, ulong name, ulong type, int format, int mode, void *data, int count)',
    ),
    XSetTransientForHint: x11.func('int XSetTransientForHint(void *display, ulong window, ulong owner)'),
    XDeleteProperty: x11.func('int XDeleteProperty(void *display, ulong window, ulong name)'),
    XMapWindow: x11.func('int XMapWindow(void *display, ulong window)'),
    XIconifyWindow: x11.func('int XIconifyWindow(void *display, ulong window, int screen)'),
    XDefaultScreen: x11.func('int XDefaultScreen(void *display)'),
    XGetGeometry: x11.func(
      'int XGetGeometry(void *display, ulong window, _Out_ ulong *root, _Out_ int *x, _Out_ int *y, _Out_ uint *width, _Out_ uint *height, _Out_ uint *border, _Out_ uint *depth)',
    ),
    XShapeCombineRectangles: extensions.func(
      'void XShapeCombineRectangles(void *display, ulong window, int kind, int x, int y, void *rectangles, int count, int operation, int order)',
    ),
    XFlush: x11.func('int XFlush(void *display)'),
  }
}
