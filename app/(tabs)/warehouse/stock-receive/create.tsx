export { ConsignmentFormScreen as default } from '#features/warehouse/receive/consignment-form-screen.tsx';
