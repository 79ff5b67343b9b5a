/*
 * Runs one RTL-SDR session: it opens the dongle, sets it up for a mode, reads samples in a loop
 * and hands them to a worker, whose reports become sound, spectra for the seek, or aircraft in the
 * state. Every change of state goes through one method that builds a new object and publishes it.
 * USB commands and reads go through the queue of UsbOwnership. Since calls may overlap, three
 * marks tell old work from new: the open dongle, the session token and the tuning number. The
 * configured mode is kept apart from the chosen one, as a switch can fail between them.
 */
import { clamp } from '../lib/clamp.ts';
import { Listeners } from '../lib/listeners.ts';
import { type SafeStorage, safeStorage } from '../lib/storage.ts';
import { withTimeout } from '../lib/withTimeout.ts';
import { createDecoderLink, type DecoderLink, type DecoderWorker, startSdrWorker } from './decoder/decoderLink.ts';
import type { AdsbReport, DecoderReport, FmReport } from './decoder/protocol.ts';
import { type AudioOutput, createAudioOutput } from './fm/audioOutput.ts';
import { createFmSeek, type FmSeek } from './fm/fmSeek.ts';
import type { FmStation } from './fm/fmStations.ts';
import { countLocalAircraftHeard } from './heardAircraft.ts';
import { RateWindow } from './rateWindow.ts';
import {
  describeSdrConnectionError,
  initialReceiverState,
  NO_READINGS,
  type SdrReceiverState,
} from './receiverState.ts';
import {
  createGainMemory,
  megahertzText,
  normalizeFmFrequency,
  normalizeSdrGain,
  SDR_MODE_PRESETS,
  type SdrGain,
  type SdrMode,
} from './tunerSettings.ts';
import { createDeviceChooser, type DeviceChooser, identityOf, isSameDevice } from './usb/deviceChoice.ts';
import { type ProviderFactory, pageUsb, rtlSdrProvider, type UsbAccess } from './usb/driver.ts';
import { type OpenDongle, UsbOwnership } from './usb/usbOwnership.ts';

/** 16 ms. */
export const BLOCK_SAMPLES = 32_768;

const RECEIVING = { fm: 'Receiving broadcast FM', adsb: 'Receiving 1090 MHz ADS-B' };

export interface SdrReceiverOptions {
  /** Null where the browser has none. */
  webUsb?: UsbAccess | null;
  providerFactory?: ProviderFactory;
  /** Remembers the gain and the dongle of each mode. */
  storage?: SafeStorage;
  readStallMs?: number;
  closeTimeoutMs?: number;
  startWorker?: () => DecoderWorker;
  createAudio?: typeof createAudioOutput;
  now?: () => number;
}

/**
 * One RTL-SDR dongle on USB, playing broadcast FM or decoding ADS-B. Nothing here throws at its caller: failures become
 * state. After every wait, a step checks that its dongle is still the open one.
 */
export class SdrReceiver {
  readonly #listeners = new Listeners<SdrReceiverState>('[SDR] State listener');
  readonly #gains: ReturnType<typeof createGainMemory>;
  readonly #chooser: DeviceChooser | null;
  readonly #usb: UsbOwnership;
  readonly #decoder: DecoderLink;
  readonly #audio: AudioOutput;
  readonly #seek: FmSeek;
  readonly #sampleRate = new RateWindow();
  readonly #messageRate = new RateWindow();
  readonly #readStallMs: number;
  readonly #now: () => number;
  #state: SdrReceiverState;
  /** Changes with every `connect` and `stop`. */
  #sessionToken = 0;
  #destroyed = false;
  /** What dongle and worker are really set to; null after a configuration that failed halfway. */
  #configuredMode: SdrMode | null = null;
  /**
   * Goes up with every retuning and configuration. The worker's FM reports carry the number back,
   * which shows whether they belong to the present station.
   */
  #tuning = 0;
  /** Kept while the dongle is on 1090 MHz. */
  #fmFrequencyHz: number = SDR_MODE_PRESETS.fm.frequencyHz;

  constructor({
    webUsb = pageUsb(),
    providerFactory = rtlSdrProvider,
    storage = safeStorage(),
    readStallMs = 5_000,
    closeTimeoutMs = 2_000,
    startWorker = startSdrWorker,
    createAudio = createAudioOutput,
    now = () => Date.now(),
  }: SdrReceiverOptions = {}) {
    this.#readStallMs = readStallMs;
    this.#now = now;
    this.#gains = createGainMemory(storage);
    this.#chooser = webUsb && createDeviceChooser(webUsb, storage);
    this.#state = initialReceiverState(webUsb !== null, this.#gains.get('fm'));
    this.#usb = new UsbOwnership({ providerFactory, closeTimeoutMs });
    this.#audio = createAudio((audioState) => this.#setState({ audioState }));
    this.#decoder = createDecoderLink({
      startWorker,
      onReport: (report) => this.#handleReport(report),
      onFailure: () => this.#abort('SDR decoder worker failed'),
    });
    this.#seek = createFmSeek({
      getState: () => this.#state,
      setState: (patch) => this.#setState(patch),
      // Quiet, because a new message would wipe the line that the seek shows.
      tune: (frequencyHz) => this.tuneFm(frequencyHz, { quiet: true }),
      applyVolume: () => this.#applyVolume(),
    });
  }

  /** Never changed afterwards: every change makes a new one. */
  getState(): SdrReceiverState {
    return this.#state;
  }

  /** The listener is called at once. */
  subscribe(listener: (state: SdrReceiverState) => void): () => void {
    const remove = this.#listeners.add(listener);
    listener(this.#state);
    return remove;
  }

  /** Answers whether streaming began. */
  connect(mode = this.#state.mode): Promise<boolean> {
    return this.#usb.open ? this.setMode(mode) : this.#connect(mode, false);
  }

  /** Connects through the browser's picker, even if a dongle is permitted already. */
  async changeDevice(): Promise<boolean> {
    if (this.#usb.open) await this.stop({ preserveMessage: true });
    return this.#connect(this.#state.mode, true);
  }

  /**
   * Without a dongle this only records the choice, and the answer is true. With one, it either
   * reconfigures that dongle or closes it and connects the one preferred for the mode.
   */
  async setMode(mode: SdrMode): Promise<boolean> {
    this.cancelSeek();
    const dongle = this.#usb.open;
    if (!dongle) {
      this.#chooseWhileIdle(mode);
      return true;
    }
    if (mode !== this.#state.mode && dongle.usbDevice) {
      // Whoever has two dongles gets the right one for each mode.
      const preferred = await this.#chooser?.preferredDevice(mode);
      if (!this.#owns(dongle)) return false;
      if (preferred && !isSameDevice(preferred, dongle.usbDevice)) {
        await this.stop({ preserveMessage: true });
        return this.connect(mode);
      }
    }
    const message = `Switching to ${mode === 'adsb' ? 'ADS-B' : 'FM'}…`;
    // The chosen mode shows at once and stays even if the switch fails; what the dongle is really
    // set to is tracked apart from it.
    this.#setState({ status: 'tuning', mode, gain: this.getGain(mode), message });
    try {
      // Audio comes first, so that a browser that refuses it leaves the dongle set as it was.
      if (mode === 'fm') await this.#ensureAudio('select FM again');
      if (!(await this.#configureDevice(dongle, mode))) return false;
      this.#setState({ ...NO_READINGS, status: 'streaming', mode, message: RECEIVING[mode] });
      return true;
    } catch (error) {
      if (this.#owns(dongle)) this.#fail('Mode switch', error);
      return false;
    }
  }

  getGain(mode = this.#state.mode): SdrGain {
    return this.#gains.get(mode);
  }

  /** Answers the gain taken, or null. That of the other mode applies at the next switch. */
  async setGain(value: string | number, { mode = this.#state.mode } = {}): Promise<SdrGain | null> {
    const gain = normalizeSdrGain(value);
    if (gain === null) return null;
    this.#gains.set(mode, gain);
    if (mode !== this.#state.mode) return gain;
    this.#setState({ gain });
    if (!this.#usb.open) return gain;
    try {
      // The open dongle is looked up when the job runs, not when it is queued, so one closed in
      // between gets no command.
      await this.#usb.queue(async () => this.#usb.open?.driver.setGain(driverGain(gain)));
    } catch (error) {
      this.#fail('Gain change', error, 'RTL-SDR gain change failed');
      return null;
    }
    if (mode === 'adsb') {
      // Messages counted at the old gain would distort the rate, so a new window begins and the
      // reading stays empty until that is over.
      this.#messageRate.restart(this.#now());
      this.#setState({ messagesPerSecond: null });
    }
    return gain;
  }

  /** Also switches to FM. */
  async tuneFm(frequencyHz: number, { quiet = false } = {}): Promise<boolean> {
    const wantedHz = normalizeFmFrequency(frequencyHz);
    // Stored before anything else, since the switch to FM below takes its frequency from here, and
    // so does a later connection if no dongle is open.
    this.#fmFrequencyHz = wantedHz;
    if (!this.#usb.open) {
      this.#chooseWhileIdle('fm');
      return true;
    }
    if (!this.#isOnFm() && !(await this.setMode('fm'))) return false;
    const dongle = this.#usb.open;
    if (!dongle) return false;
    try {
      // Ownership and mode are checked inside the job, because a stop or a switch may come while
      // it waits its turn. Null tells that nothing was tuned.
      const tunedHz = await this.#usb.queue(async () => {
        if (!this.#owns(dongle) || !this.#isOnFm()) return null;
        const answer = await dongle.driver.setCenterFrequency(wantedHz);
        await dongle.driver.resetBuffer();
        return answer;
      });
      if (tunedHz === null || !this.#owns(dongle)) return false;
      // Reports still under way from the old frequency carry the old number and are dropped: after
      // 7 becomes 8, a report marked 7 is no longer played.
      this.#decoder.post({ type: 'reset', tuning: ++this.#tuning });
      this.#audio.post({ type: 'clear' });
      const told = quiet ? {} : { message: `Tuned to ${megahertzText(wantedHz)} MHz FM` };
      this.#setState({ frequencyHz: finiteOr(tunedHz, wantedHz), status: 'streaming', ...told });
      return true;
    } catch (error) {
      if (this.#owns(dongle)) this.#fail('Tuning', error);
      return false;
    }
  }

  /** To the nearest station up or down the band. */
  async seekFm(direction = 1): Promise<FmStation | null> {
    return this.#isOnFm() && !this.#state.seeking ? this.#seek.seek(direction) : null;
  }

  /** Answers whether a seek was running. */
  cancelSeek(): boolean {
    return this.#seek.cancel();
  }

  /** From 0 to 1. */
  setVolume(value: number): number {
    this.#setState({ volume: clamp(value || 0, 0, 1) });
    this.#applyVolume();
    return this.#state.volume;
  }

  /** With it, a single frame places an aircraft. It never leaves the page. */
  async requestReceiverLocation(): Promise<boolean> {
    const geolocation = globalThis.navigator?.geolocation;
    if (!geolocation) {
      this.#setState({ locationStatus: 'unavailable', message: 'Browser location is unavailable' });
      return false;
    }
    this.#setState({ locationStatus: 'requesting' });
    try {
      const { coords } = await new Promise<GeolocationPosition>((resolve, reject) =>
        geolocation.getCurrentPosition(resolve, reject, { timeout: 10_000, maximumAge: 300_000 }),
      );
      const location = { latitude: coords.latitude, longitude: coords.longitude };
      this.#setState({ receiverLocation: location, locationStatus: 'ready' });
      // Without a running worker the location waits in the state, and the next configuration
      // passes it on.
      if (this.#decoder.isRunning()) this.#decoder.post({ type: 'location', location });
      return true;
    } catch (error) {
      console.warn('[SDR] Receiver location failed:', error);
      this.#setState({ locationStatus: 'denied', message: 'Receiver location was not granted' });
      return false;
    }
  }

  /** Closes the dongle. Worker and audio stay for the next connection. */
  async stop({ preserveMessage = false, message = 'RTL-SDR disconnected' } = {}): Promise<true> {
    this.cancelSeek();
    const token = ++this.#sessionToken;
    this.#configuredMode = null;
    this.#audio.post({ type: 'clear' });
    await this.#usb.release();
    // A connection or another stop began during the release, and its state must not be
    // overwritten.
    if (token !== this.#sessionToken) return true;
    const status = this.#state.webUsbSupported ? 'idle' : 'unsupported';
    // With preserveMessage, status and message stay as the caller has set them, as after an error
    // or before connecting to another dongle.
    this.#setState({
      ...NO_READINGS,
      connected: false,
      samplesPerSecond: 0,
      ...(!preserveMessage && { status, message }),
    });
    return true;
  }

  /**
   * The flag is set before the first wait, so that #connect refuses from here on. Listeners go
   * before the last change, so they are not told that the audio is closed, though getState shows
   * it.
   */
  async destroy(): Promise<void> {
    this.#destroyed = true;
    await this.stop();
    this.#decoder.discard();
    this.#listeners.clear();
    await this.#audio.close();
    this.#setState({ audioState: 'closed' });
  }

  /**
   * Claims a new token, then starts the audio if the mode is FM, gets a dongle, configures it and
   * starts the read loop. A later connect or stop takes the token over, and this attempt then ends
   * without an error.
   */
  async #connect(mode: SdrMode, forcePicker: boolean): Promise<boolean> {
    const chooser = this.#chooser;
    if (this.#destroyed) return false;
    if (!chooser) {
      this.#setState({ status: 'unsupported', message: 'WebUSB requires desktop Chrome or Edge' });
      return false;
    }
    const token = ++this.#sessionToken;
    const isStale = () => token !== this.#sessionToken;
    const message = 'Waiting for an RTL-SDR device…';
    this.#setState({ connected: false, status: 'connecting', message, mode, gain: this.getGain(mode) });
    try {
      // Before the picker, so that suspended audio ends the attempt with no dongle opened.
      if (mode === 'fm') await this.#ensureAudio('press Connect again');
      const dongle = await this.#usb.acquire(() => chooser.requestDevice(this.#state.mode, forcePicker), isStale);
      // The Local ADS-B layer may have changed the mode while the picker was open.
      const { mode: latest } = this.#state;
      if (!dongle || !(await this.#configureDevice(dongle, latest))) return false;
      const deviceLabel = identityOf(dongle.usbDevice)?.productName ?? 'RTL-SDR';
      this.#setState({ ...NO_READINGS, connected: true, status: 'streaming', message: RECEIVING[latest], deviceLabel });
      // Not awaited, as it lasts as long as the dongle stays open. It deals with its own errors.
      void this.#readLoop(dongle);
      return true;
    } catch (error) {
      // A stale attempt must leave the dongle alone, since it may belong to a newer connection.
      // The second check is needed because the release is itself a wait.
      if (!isStale()) await this.#usb.release();
      if (!isStale()) this.#fail('Connection', error);
      return false;
    }
  }

  /** False when the dongle was given up meanwhile. The driver's errors pass through. */
  async #configureDevice(dongle: OpenDongle, mode: SdrMode): Promise<boolean> {
    const { driver } = dongle;
    const preset = SDR_MODE_PRESETS[mode];
    const gain = this.getGain(mode);
    let { sampleRate, frequencyHz } = this.#settingsOf(mode);
    // Steps in a list, so that ownership can be checked before each command and a dongle given up
    // halfway gets no more of them.
    const steps = [
      async () => {
        // Stays null if a later step throws. Then the receiver does not count as on FM, FM reports
        // are dropped, and the next tuning goes through a full switch.
        this.#configuredMode = null;
        sampleRate = finiteOr(await driver.setSampleRate(sampleRate), sampleRate);
      },
      () => driver.setFrequencyCorrection(preset.ppm),
      async () => {
        frequencyHz = finiteOr(await driver.setCenterFrequency(frequencyHz), frequencyHz);
      },
      () => driver.setGain(driverGain(gain)),
      () => driver._enableRtlAgc?.(preset.rtlAgc),
      () => driver.resetBuffer(),
    ];
    await this.#usb.queue(async () => {
      for (const step of steps) if (this.#owns(dongle)) await step();
    });
    if (!this.#owns(dongle)) return false;
    this.#configuredMode = mode;
    const location = this.#state.receiverLocation;
    // Sent only after the dongle has taken every setting, with a new tuning number that puts FM
    // reports from before out of date.
    this.#decoder.post({ type: 'configure', mode, sampleRate, location, tuning: ++this.#tuning });
    this.#audio.post({ type: 'clear' });
    this.#messageRate.restart(this.#now());
    this.#setState({ sampleRate, frequencyHz, gain });
    return true;
  }

  async #readLoop(dongle: OpenDongle): Promise<void> {
    const read = () =>
      withTimeout(dongle.driver.readSamples(BLOCK_SAMPLES), this.#readStallMs, 'RTL-SDR sample read stalled');
    this.#sampleRate.restart(this.#now());
    try {
      while (this.#owns(dongle)) {
        // Each read is a job of its own, so gain changes and tuning find their turn between two
        // reads.
        const { data } = await this.#usb.queue(read);
        if (!this.#owns(dongle)) return;
        const rate = this.#sampleRate.add(data.byteLength / 2, this.#now());
        this.#decoder.post({ type: 'samples', buffer: data });
        if (rate !== null) this.#setState({ samplesPerSecond: Math.round(rate) });
      }
    } catch (error) {
      // Closing the dongle can make a pending read fail, and that is no error to report.
      if (!this.#owns(dongle)) return;
      console.warn('[SDR] Sample read failed:', error);
      this.#abort('RTL-SDR sample stream stopped');
    }
  }

  #handleReport(report: DecoderReport): void {
    if (report.type === 'fm') this.#applyFmUpdate(report);
    else this.#applyAdsbUpdate(report);
  }

  #applyFmUpdate({ tuning, samples, bins, snr, diagnostics }: FmReport): void {
    // Drops reports made before the last retuning, and those that arrive once a switch has begun
    // to change the dongle.
    if (tuning !== this.#tuning || this.#configuredMode !== 'fm') return;
    // Sound is held back during a seek, but the spectra still go to it, since it finds stations by
    // them.
    if (!this.#state.seeking) this.#audio.post({ type: 'samples', samples });
    if (bins) this.#seek.receiveSpectrum(bins);
    this.#setState({ ...diagnostics, snr: snr ?? this.#state.snr });
  }

  #applyAdsbUpdate({ aircraft, decodedCount, positionsRejected, diagnostics }: AdsbReport): void {
    const now = this.#now();
    // The rate is null until about a second has passed, and the old figure stays till then. 37
    // messages in 1,016 ms give 36.4.
    const rate = this.#messageRate.add(decodedCount, now);
    const { heard, positioned } = countLocalAircraftHeard(aircraft, now);
    this.#setState({
      ...diagnostics,
      ...(rate !== null && { messagesPerSecond: Math.round(rate * 10) / 10 }),
      aircraft,
      positionsRejected,
      decodedMessages: this.#state.decodedMessages + decodedCount,
      aircraftHeard: heard,
      aircraftPositioned: positioned,
    });
  }

  async #ensureAudio(remedy: string): Promise<void> {
    if (!(await this.#audio.start())) throw new Error(`Browser audio is suspended; ${remedy} to resume it`);
    this.#applyVolume();
  }

  #applyVolume(): void {
    this.#audio.post({ type: 'volume', value: this.#state.seeking ? 0 : this.#state.volume });
  }

  #chooseWhileIdle(mode: SdrMode): void {
    this.#setState({ mode, gain: this.getGain(mode), ...this.#settingsOf(mode) });
  }

  #settingsOf(mode: SdrMode): { sampleRate: number; frequencyHz: number } {
    const { sampleRate, frequencyHz } = SDR_MODE_PRESETS[mode];
    return { sampleRate, frequencyHz: mode === 'fm' ? this.#fmFrequencyHz : frequencyHz };
  }

  #owns(dongle: OpenDongle): boolean {
    return this.#usb.open === dongle;
  }

  /**
   * Both must agree. While a switch to ADS-B is under way the dongle may still be on FM, and after
   * a failed switch to FM it may still be on 1090 MHz.
   */
  #isOnFm(): boolean {
    return this.#configuredMode === 'fm' && this.#state.mode === 'fm';
  }

  #fail(step: string, error: unknown, message = describeSdrConnectionError(error)): void {
    console.warn(`[SDR] ${step} failed:`, error);
    this.#setState({ status: 'error', message });
  }

  /** Ends the session with a message that stays. */
  #abort(message: string): void {
    // stop runs as far as its first wait before the error is written, so the seek's end cannot
    // hide the error, and preserveMessage keeps stop from overwriting it afterwards.
    void this.stop({ preserveMessage: true });
    this.#setState({ connected: false, status: 'error', message });
  }

  #setState(patch: Partial<SdrReceiverState>): void {
    // The card prefers a seek's line to the message, so an old one would hide every later failure.
    const seekMessage = patch.message === undefined ? this.#state.seekMessage : '';
    this.#state = { ...this.#state, seekMessage, ...patch };
    this.#listeners.publish(this.#state);
  }
}

/**
 * The driver takes null for automatic gain.
 */
const driverGain = (gain: SdrGain) => (gain === 'auto' ? null : gain);

const finiteOr = (value: number, otherwise: number) => (Number.isFinite(value) ? value : otherwise);
