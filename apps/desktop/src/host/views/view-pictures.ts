import type { Size } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';

export interface Picture {
  bytes: Uint8Array;
  type: 'image/png' | 'image/jpeg';
}
export interface ViewPictures {
  /** Sends pictures of this size from now on, the first one at once; completes when it has come. */
  start(size: Size): Promise<void>;
  stop(): void;
  /** The interface has shown one. */
  shown(): void;
}

/** So many may be on their way to the interface; more would only show the page later. */
const MOST_UNDERWAY = 2;
/** Sizes are rounded to whole real pixels. */
const ROUNDING = 2;
/** So many pictures within a second are a video, or something like it. */
const MOVING_PER_SECOND = 24;
const REST_MS = 250;
/** A picture that was asked for usually comes much sooner, if it comes. */
const LATE_MS = 300;
const JPEG_QUALITY = 85;

const isNear = (size: Size, wanted: Size) =>
  Math.abs(size.width - wanted.width) <= ROUNDING && Math.abs(size.height - wanted.height) <= ROUNDING;

/** Of an exact picture, in pixels of the page. */
const drawnSize = (bytes: Buffer, factor: number): Size | undefined =>
  bytes[0] === 0x89 ? { width: bytes.readUInt32BE(16) / factor, height: bytes.readUInt32BE(20) / factor } : undefined;

type Frame = { data: string; metadata: { deviceWidth: number; deviceHeight: number }; sessionId: number };

/**
 * Pictures of the page as it changes: exact ones, and lossy ones while much moves, which take
 * half the work. At rest an exact one follows.
 */
export function viewPictures(page: Session, factor: () => number, show: (picture: Picture) => void): ViewPictures {
  let wanted: Size | undefined;
  let arrived = (): void => undefined;
  let format: 'png' | 'jpeg' = 'png';
  let underway = 0;
  /** The last picture was not as large as the page, as it happens behind a change of its size. */
  let wasWrong = false;
  /** Pictures that the browser holds back until they are acknowledged. */
  let held: number[] = [];
  let times: number[] = [];
  let rest: NodeJS.Timeout | undefined;
  let late: NodeJS.Timeout | undefined;

  /** While a new document takes over, asking is refused or meant the old one: then no picture ever comes. */
  const expectOne = (within = LATE_MS) => {
    clearTimeout(late);
    // A busy computer may need longer, and asking again drops the picture that it works on.
    if (wanted) late = setTimeout(() => change(format, 2 * within), within);
  };
  /** The browser waits for this before it sends more; when it is refused, only a new start helps. */
  const acknowledge = (sessionId: number) =>
    void page.send('Page.screencastFrameAck', { sessionId }).catch(() => expectOne());
  /** What is refused is mended by the next picture, or by its absence. */
  const act = (sent: Promise<unknown>) => void sent.catch(() => undefined);
  const begin = (next: typeof format, within?: number) => {
    format = next;
    times = [];
    expectOne(within);
    // Without the last flag a page that comes to rest meanwhile would keep its last change to itself.
    act(page.send('Page.startScreencast', { format, quality: JPEG_QUALITY, sendLastFrame: true }));
  };
  const change = (next: typeof format, within?: number) => {
    act(page.send('Page.stopScreencast'));
    begin(next, within);
  };

  function followMotion(): void {
    const now = performance.now();
    times = [...times.filter((time) => now - time < 1000), now];
    clearTimeout(rest);
    if (format === 'png' && times.length > MOVING_PER_SECOND) change('jpeg');
    if (format === 'jpeg') rest = setTimeout(() => wanted && change('png'), REST_MS);
  }

  page.on('Page.frameNavigated', ({ frame }) => {
    if (!frame.parentId) expectOne();
  });
  page.on('Page.screencastFrame', ({ data, metadata, sessionId }: Frame) => {
    if (!wanted) return act(page.send('Page.stopScreencast'));
    // Of the size that it had before.
    if (!isNear({ width: metadata.deviceWidth, height: metadata.deviceHeight }, wanted)) return acknowledge(sessionId);
    const bytes = Buffer.from(data, 'base64');
    const drawn = drawnSize(bytes, factor());
    const isWrong = drawn !== undefined && !isNear(drawn, wanted);
    // It may be the last one that comes by itself. A browser that always draws so is taken as it is.
    if (isWrong && !wasWrong) {
      wasWrong = true;
      acknowledge(sessionId);
      return expectOne();
    }
    wasWrong = isWrong;
    clearTimeout(late);
    arrived();
    underway += 1;
    if (underway < MOST_UNDERWAY) acknowledge(sessionId);
    else held.push(sessionId);
    show({ bytes, type: bytes[0] === 0xff ? 'image/jpeg' : 'image/png' });
    followMotion();
  });

  return {
    start(size) {
      const running = wanted !== undefined;
      wanted = size;
      const first = new Promise<void>((resolve) => (arrived = resolve));
      if (!running) {
        underway = 0;
        held = [];
        begin('png');
      } else {
        expectOne();
      }
      return first;
    },
    stop() {
      if (!wanted) return;
      wanted = undefined;
      arrived();
      clearTimeout(rest);
      clearTimeout(late);
      act(page.send('Page.stopScreencast'));
    },
    shown() {
      underway = Math.max(0, underway - 1);
      for (const sessionId of held.splice(0)) acknowledge(sessionId);
    },
  };
}
