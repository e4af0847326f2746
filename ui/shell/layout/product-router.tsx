import type { AccountUser } from '@varnok/desktop/shared/service-records';
import { useEffect, useLayoutEffect, useState } from 'react';
import { desktop } from '../bridge';
import { Boundary } from '../kit/boundary';
import { perWindow, windowKeys } from '../lib/storage';
import { CodeApp, CreateCanvas, useLoadedRoute } from '../products';
import { SettingsRouter } from '../settings/settings-frame';
import { ApplicationLayout } from './application-layout';
import { clientRouter, useRoute } from './client-router';
import { useNavigationGuard } from './navigation-guard';
import { loadReturnRoutes, rememberRoute, storeLastRoute } from './return-routes';
import { isAppRoute, type Product, pathOf, productOf, productRoutes, settingsSectionOf } from './routes';
import { SideControls, type SideControlsProps } from './side-controls';
import { UpdateButton } from './update-button';

/** Pixels. The splash and the sign-in page have a higher bar. */
const TITLE_BAR = 40;
const TITLE_BAR_BEFORE = 56;

const renderDesktopControls = (props: SideControlsProps) => <SideControls {...props} />;

/** What a signed-in user's window shows for its address. */
export function ProductRouter({ user }: { user: AccountUser }) {
  const address = useLoadedRoute(useRoute());
  const guard = useNavigationGuard(address, clientRouter.replace);
  const path = pathOf(guard.route);

  const [lastProduct, setLastProduct] = useState(storedProduct);
  const product = productOf(path);
  if (product && product !== lastProduct) setLastProduct(product);
  useEffect(() => {
    perWindow.write(windowKeys.product, lastProduct);
  }, [lastProduct]);

  useLayoutEffect(() => loadReturnRoutes(user.id), [user.id]);
  useLayoutEffect(() => rememberRoute(guard.route), [guard.route]);
  useLayoutEffect(() => {
    if (!isAppRoute(pathOf(address))) clientRouter.replace('/chat');
  }, [address]);
  useEffect(() => {
    if (isAppRoute(pathOf(address))) storeLastRoute(address);
  }, [address]);
  useEffect(() => {
    void desktop.setTitleBarHeight(TITLE_BAR);
    return () => void desktop.setTitleBarHeight(TITLE_BAR_BEFORE);
  }, []);

  if (!isAppRoute(path)) return null;
  return (
    <>
      {path === '/code' ? (
        <Boundary key="code" name="Code">
          <CodeApp user={{ name: user.name, image: user.image }} />
        </Boundary>
      ) : (
        <ApplicationLayout
          user={user}
          guard={guard}
          sectionOf={settingsSectionOf}
          renderSettings={(context) => <SettingsRouter props={context} product={lastProduct} />}
          renderDesktopControls={renderDesktopControls}
        >
          {path === '/create' && (
            <Boundary name="Create">
              <CreateCanvas wendle userId={user.id} name={user.name} image={user.image} />
            </Boundary>
          )}
        </ApplicationLayout>
      )}
      <UpdateButton />
    </>
  );
}

function storedProduct(): Product {
  const stored = perWindow.read(windowKeys.product);
  return productRoutes.find(([product]) => product === stored)?.[0] ?? 'Chat';
}
