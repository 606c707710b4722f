export { BulkProductAddScreen as default } from '#features/merchant/catalog/bulk/bulk-product-add-screen.tsx';
