import { type ReactNode, useRef } from 'react';
import { PermissionGate, type Right } from '#features/shared/permission-gate.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { pathOf, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { productService } from '#services/catalog/product-service.ts';
import { persistUomConfiguratorPayload } from '#services/warehouse/unit-setup.ts';
import { confirmLeave, EmptyState, FORM_SCREEN_WIDE_MAX_WIDTH, FormScreenLayout, showInfo } from '#ui/index.ts';
import { MasterUnitsPricingEditor, type UnitsEditorHandle } from './master-units-pricing-editor.tsx';

const CHANGE_PRODUCTS: Right = { allows: (can) => can('products', 'update'), to: 'change products' };

export function UnitsScreen() {
  const params = useRouteParams();
  const id = params.productId || params.id;
  const editor = useRef<UnitsEditorHandle>(null);
  const product = useLocalQuery(['products'], async () => (id ? productService.getById(id) : null), [id]);
  const goBack = useSafeBackHandler(id ? pathOf({ pathname: '/product/[id]', params: { id } }) : '/merchant/catalogs');
  const leave = () =>
    confirmLeave(
      editor.current?.hasUnsavedChanges ?? false,
      goBack,
      'You have unsaved unit or price edits. Leave without saving?',
    );

  const frame = (body: ReactNode, footer?: ReactNode) => (
    <FormScreenLayout
      title="Units & Pricing"
      subtitle={product.data?.name}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onBack={leave}
      footer={footer}
    >
      {body}
    </FormScreenLayout>
  );
  if (!id) return frame(<EmptyState icon="cube-outline" title="Select a product to configure its units." />);
  return (
    <PermissionGate right={CHANGE_PRODUCTS} frame={frame}>
      <MasterUnitsPricingEditor
        key={id}
        ref={editor}
        mode="edit"
        productId={id}
        frame={frame}
        onCancel={leave}
        onSave={(payload) => persistUomConfiguratorPayload(id, payload)}
        onSaved={() => showInfo('Saved', 'Unit settings saved successfully.', goBack)}
      />
    </PermissionGate>
  );
}
