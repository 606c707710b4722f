// Shapes that ionicons lacks, brought from a grid of 24 to its own.
import { mdiCashRegister, mdiTruck, mdiTruckOutline } from '@mdi/js';

const drawingOf = (path: string) => `<svg><path stroke="none" transform="scale(21.333)" d="${path}"/></svg>`;

export const truck = drawingOf(mdiTruck);
export const truckOutline = drawingOf(mdiTruckOutline);
export const cashRegister = drawingOf(mdiCashRegister);
