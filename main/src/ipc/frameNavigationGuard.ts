/**
 * Keeps the sub-frames of the window where they belong.
 *
 * A static mockup may not leave its document; the user's browser may open what it links to. A scripted frame may
 * not leave its own loopback origin, and nothing it names is ever opened: an address can carry data out.
 */

const scriptedFrameOrigins = new Set<string>();

/** Called by a loopback server once it has bound its port, with "http://127.0.0.1:PORT". */
export function registerScriptedFrameOrigin(origin: string): void {
  scriptedFrameOrigins.add(origin);
}

export function unregisterScriptedFrameOrigin(origin: string): void {
  scriptedFrameOrigins.delete(origin);
}

export function shouldBlockScriptedFrameNavigationFromRegistry(
  frameUrl: string,
  targetUrl: string,
  isMainFrame: boolean,
): boolean {
  return shouldBlockScriptedFrameNavigation(frameUrl, targetUrl, isMainFrame, scriptedFrameOrigins);
}

export function shouldBlockScriptedFrameNavigation(
  frameUrl: string,
  targetUrl: string,
  isMainFrame: boolean,
  origins: ReadonlySet<string>,
): boolean {
  const origin = originOf(frameUrl);
  return !isMainFrame && origin !== null && origins.has(origin) && originOf(targetUrl) !== origin;
}

export function shouldBlockArtifactFrameNavigation(
  frameUrl: string,
  targetUrl: string,
  isMainFrame: boolean,
): boolean {
  return !isMainFrame && frameUrl.startsWith('about:srcdoc') && !targetUrl.startsWith('about:');
}

export function isExternallyOpenable(url: string): boolean {
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol);
}

export interface NavigatingFrame {
  readonly url: string;
  readonly parent: NavigatingFrame | null;
}

/** What becomes of a navigation. "openOutside" also means that the frame stays where it is. */
export function judgeFrameNavigation(
  frame: NavigatingFrame,
  targetUrl: string,
  isMainFrame: boolean,
): 'proceed' | 'cancel' | 'openOutside' {
  if (shouldBlockScriptedFrameNavigationFromRegistry(responsibleUrl(frame), targetUrl, isMainFrame)) {
    return 'cancel';
  }
  if (!shouldBlockArtifactFrameNavigation(frame.url, targetUrl, isMainFrame)) return 'proceed';
  return isExternallyOpenable(targetUrl) ? 'openOutside' : 'cancel';
}

/**
 * The address that a frame answers for. A script can open a blank frame and send that one away in its place, so
 * a frame without an address on the network answers for the nearest one above it that has one.
 */
function responsibleUrl(frame: NavigatingFrame): string {
  for (let above: NavigatingFrame | null = frame; above; above = above.parent) {
    if (isExternallyOpenable(above.url)) return above.url;
  }
  return frame.url;
}

function originOf(url: string): string | null {
  return URL.canParse(url) ? new URL(url).origin : null;
}
