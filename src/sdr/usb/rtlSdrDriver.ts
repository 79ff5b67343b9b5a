import { R8xx } from '@jtarrio/webrtlsdr/rtlsdr/r8xx.js';
import { R828D } from '@jtarrio/webrtlsdr/rtlsdr/r828d.js';

export { RTL2832U_Provider } from '@jtarrio/webrtlsdr/rtlsdr/rtl2832u.js';

const R828D_I2C_ADDRESS = 0x74;

// Version 3.0.6 doesn't await its check for this tuner, so it takes every unknown chip for one and never says
// "unsupported tuner chip".
const startR828D = R828D.maybeInit;
R828D.maybeInit = async (com) => ((await R8xx.check(com, R828D_I2C_ADDRESS)) ? startR828D(com) : null);
