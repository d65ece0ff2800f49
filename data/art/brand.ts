import sharp from 'sharp';
import { writeStatic } from './files';

const LOGO = { width: 2159, height: 778 };

export async function drawBrand(log: (line: string) => void): Promise<void> {
  const logo = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${LOGO.width} ${LOGO.height}"><text x="1080" y="560" font-size="480" text-anchor="middle" fill="#fff" font-family="sans-serif">Quillbay</text></svg>`;
  writeStatic('brand/quillbay-stacked-white.svg', logo);
  const icon = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512"><rect width="512" height="512" fill="#0c3a52"/><path d="M110 390 300 130q20-28 55-28h60L330 390Z" fill="#fff"/></svg>`;
  writeStatic('brand/app-icon-20261030-512.png', await sharp(Buffer.from(icon)).png().toBuffer());
  log('brand: 2');
}
