import sharp from 'sharp';
import { ENTRANCE_SIGN, ROOF_SIGN } from '../../app/src/airports/kaohsiung/terminals/name-signs';
import { writeStatic } from './files';

const WIDTH_PX = 1536;
const UPPER_HALL_WIDTH_M = 36;
const FONT = 'Noto Sans CJK TC, PingFang TC, Microsoft JhengHei, sans-serif';
/** The lines of text, with their top and height as shares of the sign's height. */
const LINES = [
  { text: '高 雄 國 際 航 空 站', top: 0.04, height: 0.56 },
  { text: 'KAOHSIUNG INTERNATIONAL AIRPORT', top: 0.71, height: 0.24 },
];
const MARGIN_PX = 16;

const SIGNS = {
  'img/khh-terminal-roof-bilingual.png': ROOF_SIGN.height / (ROOF_SIGN.widthShare * UPPER_HALL_WIDTH_M),
  'img/khh-terminal-entry-hei.png': ENTRANCE_SIGN.height / ENTRANCE_SIGN.width,
};

/**
 * Draws the name of Kaohsiung's international terminal in white on a transparent background. Requires a Chinese
 * sans-serif font on the machine.
 */
export async function drawTerminalSigns(log: (line: string) => void): Promise<void> {
  for (const [path, proportion] of Object.entries(SIGNS)) {
    const height = Math.round(WIDTH_PX * proportion);
    const lines = await Promise.all(
      LINES.map(async (line) => ({
        input: await drawText(line.text, Math.round(line.height * height)),
        left: MARGIN_PX,
        top: Math.round(line.top * height),
      })),
    );
    const background = { r: 255, g: 255, b: 255, alpha: 0 };
    const sheet = sharp({ create: { width: WIDTH_PX, height, channels: 4, background } });
    const textMask = await sharp(await sheet.composite(lines).png().toBuffer())
      .extractChannel('alpha')
      .toBuffer();
    // Transparent pixels are white, too. Otherwise the letters would have dark edges at a distance.
    const whiteImage = sharp({ create: { width: WIDTH_PX, height, channels: 3, background: '#fff' } });
    writeStatic(path, await whiteImage.joinChannel(textMask).png({ compressionLevel: 9 }).toBuffer());
  }
  log("signs: Kaohsiung's terminal name, twice");
}

/** Draws one line of text. It is scaled to the sign's width, so that the result does not depend on the font. */
async function drawText(text: string, height: number): Promise<Buffer> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="6000" height="400">
    <text x="50" y="280" font-family="${FONT}" font-weight="700" font-size="220" fill="#fff">${text}</text></svg>`;
  const trimmed = await sharp(Buffer.from(drawing)).trim().png().toBuffer();
  return sharp(trimmed)
    .resize(WIDTH_PX - 2 * MARGIN_PX, height, { fit: 'fill' })
    .png()
    .toBuffer();
}
