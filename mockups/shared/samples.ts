/**
 * Sample product data; the drink's name is built from the brand.
 */
export const BRAND = 'Kolaro';
export const DRINK = `${BRAND} Cola 500ml`;
export const DRINK_SKU = 'KOL-COLA-PET';
export const DRINK_BARCODE = '6034000181142';
