# Every target sets up by itself what it needs; see README.md and CONTRIBUTING.md.
.PHONY: run test month check check-threads bench fuzz build docs format clean

build:
	@tools/build.sh build -- karto
	@echo "built build/karto"

run: build
	@exec build/karto $(ARGS)

test:
	@tools/build.sh build
	@tools/test.sh build

SEED ?= 1
month: build
	@tools/setup.sh $$(cat tools/test-packages.txt)
	@tests/month/play.py build/karto $(SEED) $(ARGS)

check:
	@tools/build.sh build-check -DKARTO_SANITIZE=address,undefined
	@tools/test.sh build-check

check-threads:
	@tools/build.sh build-threads -DKARTO_SANITIZE=thread
	@tools/test.sh build-threads

bench:
	@tools/build.sh build -- benches
	@tools/bench.sh build

fuzz:
	@tools/fuzz.sh

docs: build
	@tools/docs.sh build/karto

format:
	@tools/setup.sh clang-format
	@git ls-files --cached --others --exclude-standard '*.cpp' '*.h' | sort -u | \
	    while read -r file; do [ ! -f "$$file" ] || clang-format -i "$$file"; done

clean:
	rm -rf build build-check build-threads build-fuzz
