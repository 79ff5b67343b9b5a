import type { DataLayer } from '../data/dataLayer.ts';
import type { DataManager } from '../data/manager/dataManager.ts';

declare global {
  interface Window {
    __zlmQaRegisterLayer?: (manager: DataManager, layer: DataLayer) => string;
    __zlmQaUnregisterLayer?: (manager: DataManager, layerId: string) => Promise<boolean>;
  }
}

/** Puts functions on the window with which a test can add a layer. Returns a function that removes them. */
export function publishQaRegistration(dataManager: DataManager): () => void {
  function own(manager: DataManager): DataManager {
    if (manager !== dataManager) throw new Error('QA layer manager mismatch');
    return manager;
  }
  const register = (manager: DataManager, layer: DataLayer) => own(manager).registerForQa(layer);
  const unregister = (manager: DataManager, layerId: string) => own(manager).unregisterForQa(layerId);
  window.__zlmQaRegisterLayer = register;
  window.__zlmQaUnregisterLayer = unregister;
  return () => {
    if (window.__zlmQaRegisterLayer === register) delete window.__zlmQaRegisterLayer;
    if (window.__zlmQaUnregisterLayer === unregister) delete window.__zlmQaUnregisterLayer;
  };
}
